import "./video";
import "./sound";
import "./recorder";
import "./png";
