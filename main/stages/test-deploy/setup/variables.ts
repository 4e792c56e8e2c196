// Variables as people write them: lines "NAME=value", in the setup's dialog, in a message and in a repository's example file.

/** Throws a sentence that names the line and never quotes a value. */
export function parseEnv(_text: string): Record<string, string> {
  throw new Error('This isn’t built yet.')
}

/** Of the repository. Null: it has none. */
export async function readEnvExample(
  _folder: string,
): Promise<{ file: string; text: string; keys: string[] } | null> {
  throw new Error('This isn’t built yet.')
}
