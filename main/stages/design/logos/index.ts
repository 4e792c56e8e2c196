// Reads, cleans, colors, traces and picks logos. Knows no record of a stage.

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
