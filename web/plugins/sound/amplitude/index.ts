/** Converts sounds into loudness levels over time, which properties of other layers can follow. */
import { App } from "../../../core/app";
import { stateModifiers } from "../../../core/registry";
import { placeSources, reframed } from "../../../model/project/api";
import { Amplitude, type AmplitudeApi } from "../amplitude-api";
import { choosing } from "./choices";
import { converting } from "./convert";
import { sliderKeys } from "./keys";
import { addLanes } from "./lanes";
import { levels } from "./level";
import { applyLinks, copyLinks, linkedProperties, linking, reframeLinks } from "./links";
import { prefs } from "./prefs";
import "./dialog";
import "./key-commands";
import "./layer-type";
import "./link-section";
import "./refs";

const members: AmplitudeApi = { ...levels, ...converting, ...prefs, ...sliderKeys, ...linking, ...choosing };
Object.assign(Amplitude, members);

reframed.add({ id: "amplitude-links", run: reframeLinks });

// Through links, the loudness of a sound can move a layer. `handOn` copies the links to a layer that replaces this one.
// `holds` tells whether an object of the composition, such as a path, moves the layer. Links need no such object.
placeSources.add({ id: "amplitude-links", holds: () => false, handOn: copyLinks, release() {} });

stateModifiers.add({
  id: "amplitude-links",
  order: 10,
  run: applyLinks,
  changes: linkedProperties,
  label: () => "Liên kết biên độ",
});

App.Puppet?.pinSources.add({
  id: "sound",
  order: 30,
  at(layer, pin, t, value) {
    if (!layer.links) return null;
    const [x, y] = value();
    return [
      x + Amplitude.linkOffset(layer, `pinX:${pin.id}`, t),
      y + Amplitude.linkOffset(layer, `pinY:${pin.id}`, t),
    ];
  },
});

// Add the waveform lanes when all plugins have loaded. The plugin that shows waveforms in the timeline loads later
// and may be missing.
App.once("app:ready", addLanes);
