/** Keeping the user's work: project files, the library, the home screen, recovery, the window's files. */
import "./file";
import "./store";
import "./home";
import "./recovery";
import "./desktop";
