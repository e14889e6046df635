/** A layer that shows one of two or three mouths, as loud as a sound is. */
import "./dialog";
import "./layer-type";
import "./section";
import "./mouth-swap.css";
