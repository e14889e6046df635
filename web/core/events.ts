export interface ProjectChange {
  reset?: boolean;
  structure?: boolean;
  restored?: boolean;
  nav?: boolean;
  comp?: boolean;
  source?: string;
  /** True if only the position, rotation or scale of layers has changed. */
  places?: boolean;
}

/** Event names and their payloads. Modules add their events by declaration merging. */
export interface Events {
  "registry:changed": { kind: string; id: string };
  "tool:changed": { id: string };
  /**
   * Emitted before the dragged objects or the current tool are replaced. A drag must record what it has done and end.
   */
  "drag:interrupt": { tool: string } | undefined;
  /**
   * Emitted when a drag has ended and no other one is running. `cancelled` tells whether its changes must be taken
   * back.
   */
  "drag:ended": { cancelled: boolean };
  "selection:changed": { ids: string[] };
  "dirty:changed": { dirty: boolean };
  /** Asks the properties panel to put the cursor into the text of the selected layer. */
  "ui:focus-text": Record<string, never>;
  "app:ready": undefined;
  "project:changed": ProjectChange;
}

export type EventName = keyof Events | (string & {});
export type Payload<E extends EventName> = E extends keyof Events ? Events[E] : unknown;
type Handler = (payload: never) => void;

export class EventBus {
  #handlers = new Map<string, Handler[]>();

  on = <E extends EventName>(event: E, fn: (payload: Payload<E>) => void): (() => void) => {
    const list = this.#handlers.get(event);
    if (list) list.push(fn as Handler);
    else this.#handlers.set(event, [fn as Handler]);
    return () => this.off(event, fn);
  };

  off = <E extends EventName>(event: E, fn: (payload: Payload<E>) => void): void => {
    const list = this.#handlers.get(event);
    const index = list?.indexOf(fn as Handler) ?? -1;
    if (index >= 0) list?.splice(index, 1);
  };

  once = <E extends EventName>(event: E, fn: (payload: Payload<E>) => void): (() => void) => {
    const stop = this.on(event, (payload) => {
      stop();
      fn(payload);
    });
    return stop;
  };

  emit = <E extends EventName>(
    event: E,
    ...[payload]: undefined extends Payload<E> ? [payload?: Payload<E>] : [payload: Payload<E>]
  ): void => {
    for (const fn of [...(this.#handlers.get(event) ?? [])]) {
      try {
        fn(payload as never);
      } catch (error) {
        console.error(`[App] Lỗi trong handler của sự kiện "${event}":`, error);
      }
    }
  };
}
