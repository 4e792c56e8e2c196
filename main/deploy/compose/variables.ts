// A setup's variables as a file that Compose reads: each arrives exactly as it was entered.

/** In single quotes nothing has a meaning but a quote and what stands before it. */
const quoted = (value: string): string =>
  /['\\]/.test(value)
    ? `"${value
        .replace(/[\\"$]/g, '\\$&')
        .replaceAll('\n', '\\n')
        .replaceAll('\r', '\\r')}"`
    : `'${value}'`

export const composeEnvText = (env: Readonly<Record<string, string>>): string =>
  Object.entries(env)
    .map(([name, value]) => `${name}=${quoted(value)}\n`)
    .join('')

/** What `composeEnvText` has written. */
export const parseComposeEnv = (text: string): Record<string, string> =>
  Object.fromEntries(
    [...text.matchAll(/^([^=\n]+)=(?:'([^']*)'|"((?:[^"\\]|\\.)*)")$/gm)].map(
      ([, name, plain, escaped = '']) => [
        name!,
        plain ?? escaped.replace(/\\(.)/g, (_, sign) => ({ n: '\n', r: '\r' })[sign as string] ?? sign),
      ],
    ),
  )
