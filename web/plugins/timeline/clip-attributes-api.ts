import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import type { LayerExpression } from "../../model/anim/api";
import type { AttributeClip, AttributeGroup } from "../../model/attributes";

declare module "../../model/attributes" {
  interface AttributeClip {
    /**
     * Identifies the document from which the attributes were copied. Ids of layers are unique only within one
     * document.
     */
    mark: symbol;
    /** Copied values of the transform and volume properties, by property name. */
    values?: Record<string, SeenValue>;
    expr?: Record<string, LayerExpression>;
  }
}

export interface PasteOptions {
  /** Ids of the groups of attributes to paste, for example the masks. By default all groups that were copied. */
  groups?: ReadonlySet<string>;
  /** If this is false, only the values at the time of copying are pasted, without keyframes. */
  keyframes?: boolean;
}

export interface AttrsApi {
  readonly GROUPS: readonly AttributeGroup[];
  hasClip(): boolean;
  clip(): AttributeClip | null;
  copy(layer?: Layer): AttributeClip | null;
  /** Pastes the copied attributes onto clips. Returns how many clips were changed. */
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

/** Copies attributes of one clip to others. */
export const Attrs = {} as AttrsApi;
App.Attrs = Attrs;
