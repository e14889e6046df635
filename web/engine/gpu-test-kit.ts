import { vi } from "vitest";

/** The WebGL context that was created last. */
export const made: { gl: WebGLRenderingContext | null } = { gl: null };

/** Makes the browser's software renderer count as a graphics card, because most test machines have none. */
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
