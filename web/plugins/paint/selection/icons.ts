/*
 * Registers the icons of the selection tools under the tools' ids, as SVG shapes without the
 * enclosing element.
 */
import { App } from "../../../core/app";

/**
 * Dashes of 2.6 units with gaps of 3, shared by the shapes below so that their selection outlines
 * look alike.
 */
const DASHED = 'stroke-dasharray="2.6 3"';

for (const [tool, shape] of Object.entries({
  selwand:
    '<path d="M4 20L14.5 9.5M12.5 7.5l4 4"/><path d="M17.5 2.5v3M17.5 9.5v3M12.5 4.5h2M20.5 7.5h2M20.3 3.7l-1 1M14.7 3.7l1 1"/>',
  selquick: `<circle cx="14.5" cy="9.5" r="6.5" ${DASHED}/><path d="M9.5 14.5c-2 2-1.5 4.5-6.5 6"/>`,
  sellasso: `<path d="M6.5 15.5C3.5 14 3 11.5 3.5 9.5 4.3 6 8 4 12.5 4s8.5 2.3 8.5 6-3.8 6-8.5 6c-1.5 0-2.7-.1-4-.5" ${DASHED}/><path d="M8 15.5a1.7 1.7 0 1 1-2.5 1.4c0 1.6.5 2.6 0 4.1"/>`,
  selrect: `<rect x="4" y="5" width="16" height="14" rx="0.5" ${DASHED}/>`,
  selellipse: `<ellipse cx="12" cy="12" rx="9" ry="7" ${DASHED}/>`,
  selpen: `<path d="M3 20.5c2-7 7-4 9-9.5" ${DASHED}/><path d="M12.5 11.5l1.2-4.7L19 3l2.5 2.5-3.8 5.3-4.7 1.2z"/>`,
}))
  App.registerIcon(tool, shape);
