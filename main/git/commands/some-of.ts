const SHOWN = 3

/** The first few paths for a sentence: "a.ts, b.ts, c.ts…" */
export const someOf = (paths: string[]): string =>
  paths.slice(0, SHOWN).join(', ') + (paths.length > SHOWN ? '…' : '')
