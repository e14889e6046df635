/** The features, in load order. One line each. */
import "./layer-menu";
import "./composition";
import "./clip-commands";
import "./keyframes";
import "./key-tools";
import "./auto-duration";
import "./freeze";
import "./clip-speed";
import "./clip-attributes";
import "./project-file";
import "./project-library";
import "./home-screen";
import "./recovery";
import "./desktop";
