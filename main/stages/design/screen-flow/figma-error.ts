/** Figma isn't there, or doesn't show what it should. */
export class FigmaError extends Error {}
