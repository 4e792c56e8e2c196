// How paths are handed to git, so that no character in them has a meaning.

const literal = (path: string) => `:(literal)${path}`

/** Paths as the last arguments of a command. */
export const literalPaths = (paths: readonly string[]): string[] =>
  paths.length ? ['--', ...paths.map(literal)] : []

const MANY = 100

/**
 * Paths for a command that takes them as arguments only. None when there are too many for a command line: then it tells
 * about all files, and the caller picks out its own.
 */
export const literalPathsIfFew = (paths: readonly string[]): string[] =>
  paths.length > MANY ? [] : literalPaths(paths)

/** Options for a command that reads its paths from `asInput`. A command line holds only some hundred paths on Windows. */
export const PATHS_FROM_INPUT = ['--pathspec-from-file=-', '--pathspec-file-nul']

/** Paths as the input of a command with `PATHS_FROM_INPUT`. */
export const asInput = (paths: readonly string[], exceptPaths: readonly string[] = []): string =>
  [...paths.map(literal), ...exceptPaths.map(path => `:(exclude,literal)${path}`)].join('\0')
