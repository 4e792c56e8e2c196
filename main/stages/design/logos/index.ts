// Reads, cleans, colors, traces and picks logos. Knows no record of a stage.

export { escapeXml } from './clean'
export { hexOfColor } from './colors'
export { cutOut } from './cut-out'
export { pickedLogo, pickLogo } from './pick'
export { setTraceWorker, type TracedMark, traceMark } from './trace'
export { logoVariants } from './variants'
