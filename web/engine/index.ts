/** Imports all parts of the engine, in load order. */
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
