/**
 * Estimates how long a browser needs to show an SVG file. An element can show many copies of another one, which can
 * show many copies of a third one, and so on. So a file of a thousand characters may contain a billion shapes, and the
 * page would stay blocked.
 */

import {
  attributesOf,
  stylesIn,
  type Tag,
  tagsIn,
  textOfBytes,
  withoutEscapes,
  withoutReferences,
} from "./scan";

/** Microseconds that the parts of a picture take on a fast computer: copying a shape, drawing it, and so on. */
const TIME = { copy: 12, draw: 6, mask: 2400, clip: 190 };
/** A pattern is drawn once and then repeated, so its shapes take less time by this factor. */
const PATTERN_SPEEDUP = 100;
/** A picture is refused if showing it takes more microseconds than this and if it also exceeds `MAX_REPETITION`. */
const MAX_MICROSECONDS = 20_000_000;
/**
 * A slow picture is only refused if it shows the same elements again and again, so that showing it takes more than this
 * many times as long as showing each element of its file once. A sheet with thousands of icons is accepted, even if all
 * icons are copies of one with a shadow.
 */
const MAX_REPETITION = 10;

/** What an element is used for. "plain" elements are shown as they are. */
type Role = "plain" | "colour" | "pattern" | "marker" | "mask" | "clip";

const ROLES: Partial<Record<string, Role>> = {
  linearGradient: "colour",
  radialGradient: "colour",
  pattern: "pattern",
  marker: "marker",
  mask: "mask",
  filter: "mask",
  clipPath: "clip",
};

/**
 * Returns the microseconds for applying a mask or clipping path to one shape, without the time for drawing its content.
 */
const timeFor = (role: Role | undefined): number => (role === "mask" || role === "clip" ? TIME[role] : 0);

/** Everything that an element shows. Parts that are shown several times are counted each time. */
interface Total {
  /** Number of shapes that the browser creates, copies included. */
  shapes: number;
  /** Corners of paths. A marker can be shown at each of them. */
  corners: number;
  /** Microseconds for drawing the element without its patterns. */
  time: number;
  /** Additional microseconds for drawing the element's patterns. */
  patternTime: number;
}

const emptyTotal = (): Total => ({ shapes: 0, corners: 0, time: 0, patternTime: 0 });

function add(sum: Total, { shapes, corners, time, patternTime }: Total): void {
  sum.shapes += shapes;
  sum.corners += corners;
  sum.time += time;
  sum.patternTime += patternTime;
}

/**
 * An element of the file that shows other elements, for example as copies or patterns, or that others can show. All
 * remaining elements, such as simple shapes, are counted as parts of the group around them.
 */
class Group {
  /** The shapes and drawing time of this element and of the simple elements inside it. */
  readonly own = emptyTotal();
  /** Elements inside this one that have a `Group` of their own. */
  readonly inside: Group[] = [];
  /** Ids of other elements of which this element shows a copy. */
  readonly copied: string[] = [];
  /** Ids of patterns, markers, masks and so on that this element uses. */
  readonly used: string[] = [];
  /**
   * The shapes and drawing time of everything that this element shows, copies of other elements included. Undefined
   * until they have been added up.
   */
  total: Total | undefined;

  constructor(readonly role: Role) {}
}

/**
 * Returns the id in a link to another element of the same file, such as "#id". Returns undefined for other addresses.
 */
function idOf(address: string): string | undefined {
  const text = address.trim();
  if (!text.startsWith("#")) return undefined;
  try {
    return decodeURIComponent(text.slice(1));
  } catch {
    return text.slice(1);
  }
}

const ADDRESS = /url\(\s*(?:"([^"]*)"|'([^']*)'|([^()"'\s]*))/gi;

/** Returns the ids of the patterns, masks and so on that a style names. */
const idsIn = (css: string): string[] =>
  /#|\\/.test(css)
    ? [...withoutEscapes(css).matchAll(ADDRESS)].flatMap(([, a, b, c]) => idOf(a ?? b ?? c ?? "") ?? [])
    : [];

/** Ids of patterns, masks and so on that style sheets use, by selector: `.class`, `#id`, a tag or `*`. */
type StyleRules = Map<string, Set<string>>;

/**
 * A file is refused if its style sheets use more different patterns, masks and so on than this for one selector. Normal
 * files use only a few.
 */
const MAX_IDS_PER_RULE = 1000;

function readStyles(text: string): StyleRules {
  const rules: StyleRules = new Map();
  for (const part of stylesIn(text).split("}")) {
    const open = part.lastIndexOf("{");
    const ids = idsIn(part.slice(open + 1));
    if (!ids.length) continue;
    const selectors = part.slice(part.lastIndexOf("{", open - 1) + 1, Math.max(0, open));
    for (const selector of selectors.split(",")) {
      const last = selector
        .trim()
        .split(/[\s>+~;]+/)
        .at(-1)!;
      const key = /[.#][^.#:[]+/.exec(last)?.[0] ?? /^[\w-]+/.exec(last)?.[0] ?? "*";
      const known = rules.get(key) ?? new Set();
      for (const id of ids) known.add(id);
      if (known.size > MAX_IDS_PER_RULE) throw new RangeError("Too many patterns");
      rules.set(key, known);
    }
  }
  return rules;
}

/**
 * Returns the entities that the file defines, which are names for pieces of text. Returns null if such a text
 * contains elements or other entities, because the effort for drawing them can't be estimated.
 */
function readEntities(text: string): Map<string, string> | null {
  const entities = new Map<string, string>();
  if (!text.includes("<!ENTITY")) return entities;
  for (const [, name, double, single] of text.matchAll(
    /<!ENTITY\s+(?:%\s+)?(\S+)\s+(?:"([^"]*)"|'([^']*)')/g,
  )) {
    const value = double ?? single ?? "";
    if (/<|&(?!amp;)/.test(value)) return null;
    entities.set(name!, value);
  }
  return entities;
}

const EMBEDDED = /data:image\/svg[^,"')]{0,200},[^"')]*/gi;

function contentOf(address: string): string {
  const comma = address.indexOf(",");
  try {
    const content = decodeURIComponent(address.slice(comma + 1));
    if (!/;\s*base64\s*$/i.test(address.slice(0, comma))) return content;
    return textOfBytes(Uint8Array.from(atob(content.replace(/\s/g, "")), (char) => char.charCodeAt(0)));
  } catch {
    return "";
  }
}

interface Effort {
  /** Microseconds for drawing the picture again after it was loaded. */
  drawing: number;
  /** Microseconds for loading and drawing the picture. */
  total: number;
  /**
   * Microseconds for loading and drawing the picture if each element of its file was drawn only once. Some files draw
   * the same elements thousands of times.
   */
  withoutRepeats: number;
}

const ENDLESS: Effort = {
  drawing: Number.POSITIVE_INFINITY,
  total: Number.POSITIVE_INFINITY,
  withoutRepeats: 0,
};

class Picture {
  private readonly root = new Group("plain");
  private readonly byId = new Map<string, Group>();
  private readonly styles: StyleRules;
  private readonly hasMarkers: boolean;
  /**
   * Matches tags with attributes that affect the drawing time. Only the attributes of these tags are read, to save
   * time.
   */
  private readonly relevant: RegExp;
  /** Microseconds for loading all embedded pictures, which the file contains in `data:` addresses. */
  private loading = 0;
  /** Number of elements in the file. */
  private elements = 0;
  /** Microseconds for showing all embedded pictures if each of their elements were drawn only once. */
  private embeddedWithoutRepeats = 0;
  private readonly usedIds = new Set<string>();

  constructor(
    text: string,
    private readonly entities: ReadonlyMap<string, string>,
    private readonly embedded: Map<string, Effort>,
  ) {
    this.styles = readStyles(text);
    this.hasMarkers = /<(?:[\w-]+:)?marker\b/.test(text);
    const names = ["id", "href", this.styles.size ? "class" : "", this.hasMarkers ? "d|points" : ""];
    this.relevant = new RegExp(`\\b(?:${names.filter(Boolean).join("|")})\\s*=|url|data:|[\\\\&]`, "i");
    const open = [this.root];
    for (const tag of tagsIn(text)) {
      if (tag.name.startsWith("!")) continue;
      if (tag.kind !== "close") {
        const group = this.addElement(tag, open.at(-1)!);
        if (tag.kind === "open") open.push(group);
      } else if (open.length > 1) open.pop();
    }
  }

  /** Adds an element of the file to the estimate. Returns the `Group` to which the elements inside it belong. */
  private addElement({ name, attributes }: Tag, parent: Group): Group {
    const role = ROLES[name] ?? "plain";
    const used = [...(this.styles.get("*") ?? []), ...(this.styles.get(name) ?? [])];
    const copied: string[] = [];
    const ids: string[] = [];
    const own = { ...emptyTotal(), shapes: 1, time: TIME.draw };
    for (const [attribute, raw] of this.relevant.test(attributes) ? attributesOf(attributes) : []) {
      const value = withoutReferences(raw, this.entities).trim();
      if (attribute === "id") ids.push(value);
      else if (attribute === "class")
        used.push(...value.split(/\s+/).flatMap((one) => [...(this.styles.get(`.${one}`) ?? [])]));
      else if (attribute === "d" || attribute === "points") own.corners += this.cornersOf(value);
      else if (attribute === "href" && value.startsWith("#")) copied.push(idOf(value)!);
      else {
        used.push(...idsIn(value));
        for (const [address] of value.matchAll(EMBEDDED)) own.time += this.embed(address);
      }
    }
    for (const id of ids) used.push(...(this.styles.get(`#${id}`) ?? []));
    this.elements++;
    for (const id of used) this.usedIds.add(id);
    const isGroup = role !== "plain" || ids.length || used.length || copied.length;
    const group = isGroup ? new Group(role) : parent;
    add(group.own, own);
    if (group === parent) return parent;
    parent.inside.push(group);
    group.used.push(...used);
    if (name === "use" || name === "pattern") group.copied.push(...copied);
    for (const id of ids) if (!this.byId.has(id)) this.byId.set(id, group);
    return group;
  }

  private cornersOf(path: string): number {
    return this.hasMarkers ? (path.match(/[\d.]+/g)?.length ?? 0) / 2 : 0;
  }

  /** Adds the time for loading an embedded picture to the estimate. Returns the time for drawing it. */
  private embed(address: string): number {
    const effort = this.embedded.get(address) ?? effortOf(contentOf(address), this.embedded);
    this.embedded.set(address, effort);
    this.loading += effort.total - effort.drawing;
    this.embeddedWithoutRepeats += effort.withoutRepeats;
    return effort.drawing;
  }

  effort(): Effort {
    const { shapes, time, patternTime } = this.total(this.root);
    const drawing = time + patternTime;
    // Estimate how long it would take to show each element of the file only once. The estimate assumes that each
    // element has the slowest mask of the file.
    const masks = [...this.usedIds].map((id) => timeFor(this.byId.get(id)?.role));
    const mask = masks.reduce((longest, one) => Math.max(longest, one), 0);
    const withoutRepeats = this.elements * (TIME.copy + TIME.draw + mask) + this.embeddedWithoutRepeats;
    return { drawing, total: drawing + shapes * TIME.copy + this.loading, withoutRepeats };
  }

  /**
   * Adds up everything that is drawn for a group: its own elements, the groups inside it, and the copies, patterns
   * and masks that it uses. If a group contains a copy of itself, the copy isn't counted, because browsers don't draw
   * it.
   */
  private total(group: Group): Total {
    if (group.total) return group.total;
    group.total = emptyTotal();
    const sum = { ...group.own };
    for (const one of group.inside) add(sum, this.total(one));
    for (const id of group.copied) add(sum, this.totalOf(id) ?? emptyTotal());
    const { shapes, corners } = sum;
    for (const id of group.used) {
      const target = this.byId.get(id);
      if (target) this.addUse(sum, target, { shapes, corners });
    }
    group.total = sum;
    return sum;
  }

  private totalOf(id: string): Total | undefined {
    const target = this.byId.get(id);
    return target && this.total(target);
  }

  /**
   * Adds the time for drawing `target`, a pattern, marker or mask that an element uses. A pattern is drawn on each of
   * the `shapes` inside this element, and a marker at each of their `corners`. So their time is multiplied by these
   * numbers.
   */
  private addUse(sum: Total, target: Group, { shapes, corners }: Pick<Total, "shapes" | "corners">): void {
    const { time, patternTime } = this.total(target);
    if (target.role === "pattern") sum.patternTime += shapes * (patternTime + time / PATTERN_SPEEDUP);
    if (target.role === "marker") {
      sum.time += corners * time;
      sum.patternTime += corners * patternTime;
    }
    if (target.role !== "mask" && target.role !== "clip") return;
    sum.time += time + timeFor(target.role);
    sum.patternTime += patternTime;
  }
}

function effortOf(text: string, embedded: Map<string, Effort>): Effort {
  const entities = readEntities(text);
  return entities ? new Picture(text, entities, embedded).effort() : ENDLESS;
}

/** Whether a browser would take very long to show an SVG file, because elements in it show others many times. */
export function isEndless(file: Uint8Array): boolean {
  try {
    const { total, withoutRepeats } = effortOf(textOfBytes(file), new Map());
    return !(total <= MAX_MICROSECONDS || total <= withoutRepeats * MAX_REPETITION);
  } catch (error) {
    // Only files that were made to cause trouble are nested so deeply that the calls here exceed the stack.
    if (error instanceof RangeError) return true;
    throw error;
  }
}
