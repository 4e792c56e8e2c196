// A setup's variables as a file that Compose reads: each arrives exactly as it was entered.

/** Single quotes leave everything as it is but quotes and backslashes: values with those need double quotes, and escapes. */
function quoted(value: string): string {
  if (!/['\\]/.test(value)) return `'${value}'`
  const escaped = value
    .replace(/[\\"$]/g, '\\$&')
    .replaceAll('\n', '\\n')
    .replaceAll('\r', '\\r')
  return `"${escaped}"`
}

export const composeEnvText = (env: Readonly<Record<string, string>>): string =>
  Object.entries(env)
    .map(([name, value]) => `${name}=${quoted(value)}\n`)
    .join('')

/** name='value' or name="escaped value" */
const VARIABLE = /^([^=\n]+)=(?:'([^']*)'|"((?:[^"\\]|\\.)*)")$/gm

/** Reads what `composeEnvText` has written. */
export const parseComposeEnv = (text: string): Record<string, string> =>
  Object.fromEntries(
    [...text.matchAll(VARIABLE)].map(([, name = '', plain, escaped = '']) => [
      name,
      plain ?? escaped.replace(/\\(.)/g, (_, sign: string) => unescaped(sign)),
    ]),
  )

function unescaped(sign: string): string {
  if (sign === 'n') return '\n'
  if (sign === 'r') return '\r'
  return sign
}
