// What the design stages may use for logos: to pick, clean, trace and recolor them. Nothing in here depends on a stage.

export { hexOfColor } from './colors'
export { separateLayers } from './one-color'
export { pickedLogo, pickLogo } from './pick'
export { type DrawnShape, drawingOf } from './svg/look'
export { readSvg } from './svg/read'
export { everyElement, type SvgElement } from './svg/tree'
export { escapeXml } from './svg/write'
export { type TracedMark, traceMark } from './trace'
export { setTraceWorker } from './tracing/thread'
export { logoVariants } from './variants'
