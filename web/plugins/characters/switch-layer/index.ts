/** Switch layers show one of several pictures at a time, such as the mouths of a character. */

import { Switch } from "../switch-layer-api";
import { building } from "./build";
import { copying } from "./copy";
import { gathering } from "./from-selection";
import { pictures } from "./pictures";
import { documents } from "./psd";
import "./commands";
import "./editing";
import "./grid";
import "./layer-type";
import "./record";

Object.assign(Switch, pictures, copying, building, gathering, documents);
