/**
 * An SVG as the address of a picture. Logos may come from anybody’s files, and in a picture they can neither run scripts nor load
 * anything.
 */
export const svgUrl = (svg: string) => `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`
