/** Runs exporters and saves their files. */
import "./run";
import "./dialog";
