import { vi } from "vitest";

/** The context that was made last. */
export const made: { gl: WebGLRenderingContext | null } = { gl: null };

/** Most machines that run tests have no graphics card; there the browser's imitation serves as one. */
export function imitateCard(): void {
  const { getContext } = HTMLCanvasElement.prototype;
  const { getExtension } = WebGLRenderingContext.prototype;
  vi.spyOn(HTMLCanvasElement.prototype, "getContext").mockImplementation(function (
    this: HTMLCanvasElement,
    kind: string,
    options?: object,
  ) {
    const context = getContext.call(this, kind, { ...options, failIfMajorPerformanceCaveat: false });
    if (kind === "webgl") made.gl = context as WebGLRenderingContext;
    return context;
  } as typeof getContext);
  vi.spyOn(WebGLRenderingContext.prototype, "getExtension").mockImplementation(function (
    this: WebGLRenderingContext,
    name: string,
  ) {
    return name === "WEBGL_debug_renderer_info" ? null : getExtension.call(this, name as never);
  });
}
