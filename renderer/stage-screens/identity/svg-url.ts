/** Logos come from files of anybody’s: as pictures they can neither run nor load anything. */
export const svgUrl = (svg: string) => `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`
