// Turns pictures of marks into outlines, in a thread of its own.

export interface TracedMark {
  /** Of the longer side. */
  size: number
  width: number
  height: number
  layers: { hex: string; d: string }[]
}

/** The built program of the thread. Without one, the work is done here. */
export function setTraceWorker(_path: string): void {}

/** Null when no clear mark can be seen. Rejects with the signal's reason. */
export async function traceMark(
  _png: Uint8Array,
  _markColors: readonly string[],
  _signal?: AbortSignal,
): Promise<TracedMark | null> {
  return null
}

/** A picture of a logo whose colors nobody has named. */
export async function vectorize(_bytes: Uint8Array): Promise<{ svg: string; colors: string[] } | null> {
  return null
}
