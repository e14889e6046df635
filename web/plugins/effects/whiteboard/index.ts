/** A hand draws the lines of a picture, colours it and leaves. */
import "./refs";
