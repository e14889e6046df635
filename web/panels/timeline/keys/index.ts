/** Shows the animated properties of an expanded clip as lanes with keyframes. */
import "./row";
