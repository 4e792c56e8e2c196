// Why GitHub refuses a push, out of the many lines that it says around the one that helps.

import { someOf } from './some-of'

/** What the pattern's first group matches, each text once. */
const uniqueMatches = (pattern: RegExp, text: string): string[] => [
  ...new Set([...text.matchAll(pattern)].map(([, first = '']) => first.trim())),
]

/** What the server says, without git's mark before each line, and without the lines that only frame it. */
const linesOf = (output: string): string[] => uniqueMatches(/^remote:[ \t]*(?:error: )?(.*\w.*)$/gm, output)

/** Whether a rule for the branch refuses the push. A pull request may satisfy it. */
export const isProtected = (output: string): boolean => /\bGH0(?:06|13): /.test(output) && !hasSecrets(output)

const hasSecrets = (output: string): boolean => output.includes('Push cannot contain secrets')

const TOO_LARGE = /File (.+?) is [\d.]+ .B; this exceeds GitHub's file size limit/g
const WORKFLOW_REFUSED = /refusing to allow an? (.+?) to create or update workflow [`'](.+?)[`'] without/

/** Why a push was refused, as a sentence for the user. Null when the output names none of the known causes. */
export function refusalIn(output: string): string | null {
  const [, credential, workflow] = WORKFLOW_REFUSED.exec(output) ?? []
  if (workflow) {
    const way =
      credential === 'OAuth App'
        ? 'Connect GitHub again in Settings → Repository providers'
        : 'Give the app or token that you use the permission for workflows on GitHub'
    return `GitHub doesn’t take ${workflow} over this connection. ${way}, then retry.`
  }

  const files = uniqueMatches(TOO_LARGE, output)
  if (files.length) {
    const [, limit] = /file size limit of (.+ .B)/.exec(output) ?? []
    return `GitHub takes no files over ${limit?.replace('.00', '')}: ${someOf(files)}. Take it out of the commits, or keep it with Git LFS, then retry.`
  }

  if (hasSecrets(output)) {
    const places = uniqueMatches(/^remote:\s+path: (.+)$/gm, output)
    const [allowUrl] = uniqueMatches(/(https:\/\/\S+\/unblock-secret\/\S+)/g, output)
    const otherWay = allowUrl ? `, or allow it at ${allowUrl}` : ''
    return `GitHub found a secret in ${someOf(places)}. Take it out of the commits${otherWay}, then retry.`
  }

  const [, branch] = /\bGH0(?:06|13): .* for refs\/heads\/(\S+?)\.\s*$/m.exec(output) ?? []
  if (branch) {
    const rules = linesOf(output).filter(line => !/^GH0|^Review all|^https?:/.test(line))
    const reason = rules.join(' ').replace(/^- /, '')
    return rules.length ? `${branch} is protected on GitHub: ${reason}` : `${branch} is protected on GitHub.`
  }

  // A company's sign-in, an archived repository, a missing right or a rule of the server: git itself only says "403" or
  // that a hook declined, so the server's own words are given.
  const serverLines = /The requested URL returned error: 403|hook declined\)/.test(output)
    ? linesOf(output)
    : []
  return serverLines.join(' ') || null
}
