import { setTimeout as pause } from "node:timers/promises";
import type { Pipe } from "./pipe";

interface RemoteValue {
  result: { value?: unknown; objectId?: string };
  exceptionDetails?: { text: string; exception?: { description?: string } };
}

/** Sends commands to one page of the browser. */
export class Session {
  constructor(
    readonly pipe: Pipe,
    readonly targetId: string,
    readonly id: string,
  ) {}

  send<T = unknown>(method: string, params: Record<string, unknown> = {}): Promise<T> {
    return this.pipe.send<T>(method, params, this.id);
  }

  on<T>(event: string, listener: (params: T) => void): void {
    this.pipe.on<T>(event, (params, sessionId) => {
      if (sessionId === this.id) listener(params);
    });
  }

  /**
   * Evaluates an expression in the page and returns its value; promises are awaited. With `userGesture` the browser
   * allows what is allowed only right after a click of the user.
   */
  async evaluate<T>(expression: string, contextId?: number, userGesture = false): Promise<T> {
    const options = { expression, contextId, awaitPromise: true, returnByValue: true, userGesture };
    return value(await this.send<RemoteValue>("Runtime.evaluate", options)).value as T;
  }

  /** Calls a function in the page with the object as `this`. Returns the id of the resulting object. */
  async apply(objectId: string, fn: string, args: unknown[] = [], userGesture = false): Promise<string> {
    const reply = await this.send<RemoteValue>("Runtime.callFunctionOn", {
      objectId,
      functionDeclaration: fn,
      arguments: args.map((value) => ({ value })),
      awaitPromise: true,
      userGesture,
    });
    return value(reply).objectId ?? "";
  }

  async handle(expression: string, contextId?: number): Promise<string> {
    return value(await this.send<RemoteValue>("Runtime.evaluate", { expression, contextId })).objectId ?? "";
  }
}

function value({ result, exceptionDetails }: RemoteValue): RemoteValue["result"] {
  if (!exceptionDetails) return result;
  throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
}

interface TargetInfo {
  targetId: string;
  type: string;
}

export async function attachTo(pipe: Pipe, targetId: string): Promise<Session> {
  const options = { targetId, flatten: true };
  const { sessionId } = await pipe.send<{ sessionId: string }>("Target.attachToTarget", options);
  return new Session(pipe, targetId, sessionId);
}

/** Connects to the window that the browser opens at its start. */
export async function attach(pipe: Pipe): Promise<Session> {
  for (;;) {
    const { targetInfos } = await pipe.send<{ targetInfos: TargetInfo[] }>("Target.getTargets");
    const page = targetInfos.find(({ type }) => type === "page");
    if (page) return attachTo(pipe, page.targetId);
    await pause(20);
  }
}
