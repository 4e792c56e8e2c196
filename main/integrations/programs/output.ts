// Reads what programs print for other programs.

/** Null for everything that is no JSON object. */
export function objectIn(output: string): object | null {
  if (!output.trimStart().startsWith('{')) return null
  try {
    return JSON.parse(output)
  } catch {
    return null
  }
}
