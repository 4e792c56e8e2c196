// The few steps of the tracer that are used, with what they take and give.

declare module 'imagetracerjs' {
  export interface Outline {
    /** The middles of the edges of its pixels. */
    points: { x: number; y: number }[]
    isholepath: boolean
    /** Places of the holes within it, in the same list. */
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
