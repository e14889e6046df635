/** Everything that keeps the user's work: project files, the project library, the home screen and crash recovery. */
import "./file";
import "./store";
import "./home";
import "./recovery";
import "./desktop";
