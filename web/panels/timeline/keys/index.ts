/** The rows of animated properties below an expanded clip. */
import "./row";
