// Types for the few functions of the tracing library that are used here.

declare module 'imagetracerjs' {
  export interface Outline {
    /** The points in the middle of each pixel's edge that it goes along. */
    points: { x: number; y: number }[]
    isholepath: boolean
    /** The outlines of the holes within it, by their places in the list that has this one. */
    holechildren: number[]
    /** Left, top, right, bottom. */
    boundingbox: [number, number, number, number]
  }

  interface Edges {
    readonly edges: unique symbol
  }
  const tracer: {
    pathscan(edges: Int8Array[], shortest: number): Edges[]
    internodes(paths: Edges[], options: { rightangleenhance: boolean }): Outline[]
  }
  export default tracer
}
