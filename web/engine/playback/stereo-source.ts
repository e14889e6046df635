import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { openInput } from "../decode/input";
import { hasCentreOfFour, playedSoundTrack } from "../decode/sound-track";
import { Media } from "../media/api";
import { SHARES_WITH_ONE_BACK, type Shares, sharesOf } from "../stereo";

/**
 * For each file: how much of each channel of its sound is heard on the left and on the right. Null if the browser
 * itself mixes the channels for two loudspeakers. Some media elements play a copy of the file that has only two
 * channels. These two are mixed like the first two channels of the file.
 */
const sharesOfFiles = new WeakMap<Blob, Promise<Shares | null>>();

async function findShares(file: Blob): Promise<Shares | null> {
  const input = await openInput(file);
  try {
    const track = await playedSoundTrack(input);
    if (!track) return null;
    if (await hasCentreOfFour(track)) return SHARES_WITH_ONE_BACK;
    const channels = await track.getNumberOfChannels();
    return channels === 4 ? null : (sharesOf(channels) ?? null);
  } finally {
    input.dispose();
  }
}

function sharesIn(file: Blob): Promise<Shares | null> {
  const shares = sharesOfFiles.get(file) ?? findShares(file).catch(() => null);
  sharesOfFiles.set(file, shares);
  return shares;
}

function mix(source: AudioNode, [left, right]: Shares, output: AudioNode): void {
  const { context } = source;
  const splitter = new ChannelSplitterNode(context, { numberOfOutputs: left.length });
  const merger = new ChannelMergerNode(context, { numberOfInputs: 2 });
  source.connect(splitter);
  for (const [side, shares] of [left, right].entries()) {
    for (const [channel, gain] of shares.entries()) {
      if (gain) splitter.connect(new GainNode(context, { gain }), channel).connect(merger, 0, side);
    }
  }
  merger.connect(output);
}

/**
 * Returns the clip's present file. Undo may have replaced the layer, and the user may have given the clip another file.
 */
const fileOf = (layer: Layer): Blob | undefined =>
  Media.get((App.findLayer(layer.id) ?? layer).data.mediaId)?.file;

/**
 * Returns a node with the sound of a clip's media element in stereo, mixed as in films.
 *
 * Browsers only know how to mix some kinds of surround sound, and leave out the centre of others, which contains the
 * speech. Also, they would play a mono clip more quietly while a clip with surround sound is heard.
 */
export function stereoSource(element: HTMLMediaElement, context: AudioContext, layer: Layer): AudioNode {
  const output = new GainNode(context, { channelCount: 2, channelCountMode: "explicit" });
  const source = context.createMediaElementSource(element);
  source.connect(output);
  let current: Shares | null = null;
  const update = async () => {
    const file = fileOf(layer);
    const shares = file ? await sharesIn(file) : null;
    if (shares === current || file !== fileOf(layer)) return;
    current = shares;
    source.disconnect();
    if (shares) mix(source, shares, output);
    else source.connect(output);
  };
  void update();
  element.addEventListener("loadedmetadata", update);
  return output;
}
