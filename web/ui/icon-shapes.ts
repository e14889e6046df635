/** SVG shapes of all icons on a grid of 24 × 24 units. `iconMarkup` adds size, stroke and colour. */
export const icons: Record<string, string> = {
  record: '<circle cx="12" cy="12" r="9"/><circle cx="12" cy="12" r="3" fill="currentColor" stroke="none"/>',
  splitrow:
    '<rect x="3" y="5" width="18" height="5" rx="1.5"/><rect x="3" y="14" width="8" height="5" rx="1.5"/><path d="M15 14v5M19 14v5"/>',
  magnet: '<path d="M4 4h4.5v8a3.5 3.5 0 0 0 7 0V4H20v8a8 8 0 0 1-16 0zM4 8.5h4.5M15.5 8.5H20"/>',
  matte:
    '<rect x="3" y="3" width="10.5" height="10.5" rx="2"/><rect x="9.5" y="10.5" width="10.5" height="10.5" rx="2"/><path d="M16.5 4h1a2 2 0 0 1 2 2v1.5M17.7 5.9l1.8 1.8 1.8-1.8"/>',
  shy: '<circle cx="12" cy="8.5" r="5.5"/><path d="M3.5 21c.6-3.6 4-5.5 8.5-5.5s7.9 1.9 8.5 5.5M9 9h1.5M13.5 9H15"/>',
  copyattr:
    '<path d="M7.5 16H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h9a2 2 0 0 1 2 2v2.5"/><rect x="8" y="8" width="13" height="13" rx="2"/><path d="M14.5 11.5v6M11.5 14.5h6"/>',
  palette:
    '<path d="M12 3a9 9 0 0 0 0 18c1.5 0 2.2-1 2-2.2-.3-1.6.5-2.8 2.2-2.8H18a3 3 0 0 0 3-3.3C20.6 6.8 16.8 3 12 3z"/><circle cx="7.8" cy="12" r="1.3" fill="currentColor" stroke="none"/><circle cx="10.3" cy="7.8" r="1.3" fill="currentColor" stroke="none"/><circle cx="15.2" cy="8.3" r="1.3" fill="currentColor" stroke="none"/>',
  deselect:
    '<rect x="4" y="4" width="16" height="16" rx="1" stroke-dasharray="2.6 3.4"/><path d="M9.5 9.5l5 5M14.5 9.5l-5 5"/>',
  shape: '<path d="M12 3.5L20.9 10L17.5 20.5L6.5 20.5L3.1 10z"/>',
  anchor: '<circle cx="12" cy="12" r="3.5"/><path d="M12 2.5v3.5M12 18v3.5M2.5 12H6M18 12h3.5"/>',
  whip: '<path d="M12 12.5a1.8 1.8 0 0 1 3.6 0 4 4 0 0 1-8 0 6.2 6.2 0 0 1 12.4 0 8.2 8.2 0 0 1-8.2 8.2"/>',
  select: '<path d="M6 3.5v15l3.9-3.5 2.6 5.5 2.7-1.3-2.6-5.3H18z" fill="currentColor"/>',
  hand: '<path d="M8 13V6.2a1.5 1.5 0 0 1 3 0V11M11 11V4.5a1.5 1.5 0 0 1 3 0V11M14 11V6.2a1.5 1.5 0 0 1 3 0V12M17 9.2a1.5 1.5 0 0 1 3 0V14a7 7 0 0 1-7 7h-.8a7 7 0 0 1-5.6-2.8L3.9 15.3a1.6 1.6 0 0 1 2.4-2.1L8 15"/>',
  brush:
    '<path d="M10.5 11.7l7.3-8a1.8 1.8 0 0 1 2.6 2.6l-8 7.3"/><path d="M8 12.7a3.7 3.7 0 0 1 3.8 3.6c0 2.9-2.9 4.7-8.3 4.2 1-1.3.9-2.400 1-4.2A3.6 3.6 0 0 1 8 12.7z"/>',
  eraser:
    '<path d="M8.5 20l-4.7-4.7a2 2 0 0 1 0-2.8l8.7-8.7a2 2 0 0 1 2.8 0l4.9 4.9a2 2 0 0 1 0 2.8L12 20M8.3 8l7.7 7.7M8.5 20H20"/>',
  smudge:
    '<path d="M10 13V5.5a1.4 1.4 0 0 1 2.8 0V11M12.8 11V4.6a1.4 1.4 0 0 1 2.8 0V11M15.6 11V6a1.4 1.4 0 0 1 2.8 0v6M18.4 9.5a1.3 1.3 0 0 1 2.6 0V14.5a6.5 6.5 0 0 1-6.5 6.5 6.5 6.5 0 0 1-5.3-2.7l-2.4-3.3a1.4 1.4 0 0 1 2.1-1.8L10 14.5M2.5 3.5c3 1.2 3 3.8 1 5.5-1.6 1.4-1.5 3 0 4"/>',
  line: '<path d="M5 19L19 5"/>',
  rect: '<rect x="3.5" y="5" width="17" height="14" rx="1"/>',
  ellipse: '<ellipse cx="12" cy="12" rx="9" ry="7"/>',
  bucket:
    '<path d="M10 3.5l9 9-6.6 6.6a2 2 0 0 1-2.8 0l-5.7-5.7a2 2 0 0 1 0-2.8L10.5 5M3.5 12.5H19"/><path d="M20.5 15.5c1 1.3 1.5 2.2 1.5 3a1.5 1.5 0 0 1-3 0c0-.8.5-1.7 1.5-3z" fill="currentColor"/>',
  eyedropper:
    '<path d="M14 6.5l2.8-2.8a2.4 2.4 0 0 1 3.5 3.5L17.5 10M12 4.8l7.2 7.2M13.5 7.5L4.5 16.5v3h3l9-9"/>',
  text: '<path d="M5 7.5V5h14v2.5M12 5v14M9.5 19h5"/>',
  play: '<path d="M7.5 4.5l12 7.5-12 7.5z" fill="currentColor"/>',
  pause:
    '<rect x="6" y="5" width="4" height="14" rx="0.5" fill="currentColor"/><rect x="14" y="5" width="4" height="14" rx="0.5" fill="currentColor"/>',
  start: '<path d="M5.5 5v14"/><path d="M19 5.5v13L9.5 12z" fill="currentColor"/>',
  end: '<path d="M18.5 5v14"/><path d="M5 5.5v13l9.5-6.5z" fill="currentColor"/>',
  prev: '<path d="M16.5 5.5v13L7 12z" fill="currentColor"/>',
  next: '<path d="M7.5 5.5v13l9.5-6.5z" fill="currentColor"/>',
  eye: '<path d="M2.5 12S6 5.5 12 5.5s9.5 6.5 9.5 6.5-3.5 6.5-9.5 6.5S2.5 12 2.5 12z"/><circle cx="12" cy="12" r="3"/>',
  eyeoff:
    '<path d="M9.8 5.7A8.6 8.6 0 0 1 12 5.5c6 0 9.5 6.5 9.5 6.5a16 16 0 0 1-2.7 3.4M6.3 7.4A15.6 15.6 0 0 0 2.5 12S6 18.5 12 18.5a8.8 8.8 0 0 0 4.5-1.2M10 9.9a3 3 0 0 0 4.1 4.2M4 4l16 16"/>',
  speaker: '<path d="M3.5 9.5v5H7l5 4v-13l-5 4zM15.5 9a4.2 4.2 0 0 1 0 6M18 6.5a7.8 7.8 0 0 1 0 11"/>',
  speakeroff: '<path d="M3.5 9.5v5H7l5 4v-13l-5 4zM16 9.5l5 5M21 9.5l-5 5"/>',
  rec: '<circle cx="12" cy="12" r="9"/><circle cx="12" cy="12" r="5.5" fill="currentColor" stroke="none"/>',
  gear: '<circle cx="12" cy="12" r="5"/><path d="M17 12L21 12M15.5 15.5L18.4 18.4M12 17L12 21M8.5 15.5L5.6 18.4M7 12L3 12M8.5 8.5L5.6 5.6M12 7L12 3M15.5 8.5L18.4 5.6"/>',
  lock: '<rect x="5" y="11" width="14" height="9.5" rx="2"/><path d="M8 11V7.5a4 4 0 0 1 8 0V11"/>',
  unlock: '<rect x="5" y="11" width="14" height="9.5" rx="2"/><path d="M8 11V7.5a4 4 0 0 1 7.7-1.5"/>',
  chevron: '<path d="M9 5.5l6.5 6.5L9 18.5"/>',
  plus: '<path d="M12 5v14M5 12h14"/>',
  trash: '<path d="M4 6.5h16M9 6.5V4h6v2.5M6 6.5l1 14h10l1-14M10 10.5v6M14 10.5v6"/>',
  split: '<path d="M12 3v18M8.5 12H3M5.5 9.5L3 12l2.5 2.5M15.5 12H21M18.5 9.5L21 12l-2.5 2.5"/>',
  undo: '<path d="M8 4.5L3.5 9 8 13.5M3.5 9H15a5.5 5.5 0 0 1 0 11H9"/>',
  redo: '<path d="M16 4.5L20.5 9 16 13.5M20.5 9H9a5.5 5.5 0 0 0 0 11h6"/>',
  import: '<path d="M12 3.5V15M7.5 10.5L12 15l4.5-4.5M4 15.5v3a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2v-3"/>',
  camera:
    '<path d="M5 7.5h3L9.5 5h5L16 7.5h3a2 2 0 0 1 2 2V17a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V9.5a2 2 0 0 1 2-2z"/><circle cx="12" cy="13" r="3.5"/>',
  fit: '<path d="M4 9V4h5M15 4h5v5M20 15v5h-5M9 20H4v-5"/>',
  stopwatch: '<circle cx="12" cy="13.5" r="7.5"/><path d="M12 9.5v4l2.5 2M9.5 3h5M12 3v3M18 6.5l1.5 1.5"/>',
  folder: '<path d="M3 7a2 2 0 0 1 2-2h4l2.5 2.5H19a2 2 0 0 1 2 2V17a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z"/>',
  film: '<rect x="3" y="4" width="18" height="16" rx="2"/><path d="M7.5 4v16M16.5 4v16M3 9.3h4.5M3 14.7h4.5M16.5 9.3H21M16.5 14.7H21"/>',
  image:
    '<rect x="3" y="4" width="18" height="16" rx="2"/><circle cx="8.5" cy="9.5" r="1.5"/><path d="M3.5 18.5l5.5-5 4 3.5 3.5-3 4 3.5"/>',
  music:
    '<path d="M9 17.5v-12l11-2v12"/><circle cx="6.5" cy="17.5" r="2.5"/><circle cx="17.5" cy="15.5" r="2.5"/>',
  draw: '<path d="M4 20l1-4.5L16.5 4a2 2 0 0 1 2.8 0l.7.7a2 2 0 0 1 0 2.8L8.5 19zM14.5 6L18 9.5"/>',
  solid: '<rect x="4.5" y="4.5" width="15" height="15" rx="1.5" fill="currentColor"/>',
  close: '<path d="M6 6l12 12M18 6L6 18"/>',
  more: '<path d="M5.5 12h.01M12 12h.01M18.5 12h.01" stroke-width="3"/>',
  book: '<path d="M12 6.5C10 5 7 4.5 3 4.5v14c4 0 7 .5 9 2 2-1.5 5-2 9-2v-14c-4 0-7 .5-9 2zM12 6.5v14"/>',
  save: '<path d="M4 5.5A1.5 1.5 0 0 1 5.5 4H16l4 4v10.5a1.5 1.5 0 0 1-1.5 1.5h-13A1.5 1.5 0 0 1 4 18.5zM8 4v4.5h6.5V4M7.5 20v-6h9v6"/>',
  open: '<path d="M3 17V7a2 2 0 0 1 2-2h4l2.5 2.5H17a2 2 0 0 1 2 2V11M3 17l2.6-5a2 2 0 0 1 1.8-1H22l-3.4 7a2 2 0 0 1-1.8 1H5a2 2 0 0 1-2-2z"/>',
  loop: '<path d="M4 11v-1a4 4 0 0 1 4-4h12M17 3l3 3-3 3M20 13v1a4 4 0 0 1-4 4H4M7 15l-3 3 3 3"/>',
  star: '<path d="M12 3.2L14.5 9.4L21.1 9.8L16 14.1L17.6 20.6L12 17L6.4 20.6L8 14.1L2.9 9.8L9.5 9.4z"/>',
  layers: '<path d="M12 4l9 5-9 5-9-5zM3 14.5l9 5 9-5"/>',
  wave: '<path d="M2.5 12H6l2-6 3.5 13L15 8l2 6 1.5-2h3"/>',
  expr: '<path d="M5 9h14M5 15h14"/>',
};

/** Returns the icon's SVG markup. An unknown name gives a circle. */
export function iconMarkup(name: string, size = 16): string {
  // Only the table's own entries count. A plain `icons[name]` would also find what every object
  // inherits, so the name "toString" would put the text of a function into the SVG instead of the
  // circle. The lookup happens on each call and keeps no result. `App.registerIcon` writes into
  // this same object, so a shape registered later, or one that replaces an existing name, appears
  // in the next markup. Markup that was built earlier doesn't change. An entry that exists but is
  // empty counts as known and gives an empty SVG, not the circle.
  const inner = Object.hasOwn(icons, name) ? icons[name] : '<circle cx="12" cy="12" r="8"/>';
  return (
    `<svg class="ico" width="${size}" height="${size}" viewBox="0 0 24 24" fill="none" stroke="currentColor" ` +
    `stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round">${inner}</svg>`
  );
}
