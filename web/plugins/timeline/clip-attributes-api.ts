import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import type { LayerExpression } from "../../model/anim/api";
import type { AttributeClip, AttributeGroup } from "../../model/attributes";

declare module "../../model/attributes" {
  interface AttributeClip {
    /** The document that it was copied from: in another one, none of the layers is the source. */
    mark: symbol;
    /** Of transform and volume. */
    values?: Record<string, SeenValue>;
    expr?: Record<string, LayerExpression>;
  }
}

export interface PasteOptions {
  /** All that the copy holds when absent. */
  groups?: ReadonlySet<string>;
  /** False pastes the values seen at copy time alone. */
  keyframes?: boolean;
}

export interface AttrsApi {
  readonly GROUPS: readonly AttributeGroup[];
  hasClip(): boolean;
  clip(): AttributeClip | null;
  copy(layer?: Layer): AttributeClip | null;
  /** How many clips received something. */
  paste(targets?: readonly Layer[], options?: PasteOptions): number;
  pasteSpecial(): void;
}

declare module "../../core/app" {
  interface Namespaces {
    Attrs: AttrsApi;
  }
}

declare module "../../core/events" {
  interface Events {
    "attrs:changed": undefined;
  }
}

/** Copies the attributes of one clip onto others. */
export const Attrs = {} as AttrsApi;
App.Attrs = Attrs;
