// The few steps of the tracer that are used, with what they take and give.

declare module 'imagetracerjs' {
  export type Segment =
    | { type: 'L'; x1: number; y1: number; x2: number; y2: number }
    | { type: 'Q'; x1: number; y1: number; x2: number; y2: number; x3: number; y3: number }

  export interface Outline {
    segments: Segment[]
    isholepath: boolean
    /** Places of the holes within it, in the same list. */
    holechildren: number[]
    /** Left, top, right, bottom. */
    boundingbox: [number, number, number, number]
  }

  interface Edges {
    readonly edges: unique symbol
  }
  interface Nodes {
    readonly nodes: unique symbol
  }

  const tracer: {
    /** The edges of the cells with this number. */
    layeringstep(picture: { array: ArrayLike<number>[] }, number: number): number[][]
    pathscan(edges: number[][], shortest: number): Edges[]
    internodes(paths: Edges[], options: { rightangleenhance: boolean }): Nodes[]
    batchtracepaths(paths: Nodes[], lineError: number, splineError: number): Outline[]
  }
  export default tracer
}
