/** The toolkit: one import for each part of it, in load order. */
import "./style/index.css";
import "./icons";
