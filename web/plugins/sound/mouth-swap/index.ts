/** A layer that shows one of two or three mouth pictures, depending on the loudness of a sound. */
import "./dialog";
import "./layer-type";
import "./section";
import "./mouth-swap.css";
