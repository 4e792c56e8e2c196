const SHOWN = 3

/** As many paths as a sentence can hold. */
export const someOf = (paths: string[]): string =>
  paths.slice(0, SHOWN).join(', ') + (paths.length > SHOWN ? '…' : '')
