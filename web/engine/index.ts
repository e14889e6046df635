/** Drawing, playing and media files: one import for each part, in load order. */
import "./renderer";
import "./zip";
import "./mp4/probe";
import "./media";
import "./decode";
import "./sound";
import "./playback";
import "./reverse";
import "./frame-step";
import "./graphics";
