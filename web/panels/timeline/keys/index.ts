/** Shows a row with keyframes for each animated property of an expanded clip. */
import "./row";
