/** The exporters, in load order. */
import "./video";
import "./png";
