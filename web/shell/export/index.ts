/** Running exporters and handing their files over. */
import "./run";
import "./dialog";
