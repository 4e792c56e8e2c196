// Takes the secrets out of every text that remote support sends. Some secrets the application knows, and others look like a key or a
// password. Anybody may have written the texts, so the time for each step must only grow with their length.

import { literally } from '../../../common/texts'
import { MIN_SECRET_LENGTH, redact } from '../../core/process'
import { hideBareAssignments, hideQuotedAssignments } from './scrub-assignments'
import { hideInCommands } from './scrub-commands'
import { hideKeyBlocks } from './scrub-key-blocks'
import type { SupportBlock } from './tool'

/** Secrets of this session, by what they are. */
const values = new Map<string, string[]>()
/** Functions that give other secrets as they are now, by what those are. */
const sources = new Map<string, () => unknown>()

/** Secrets that are known during this session. Short texts are left out, because ordinary words would be hidden with them. */
export function setScrubValue(label: string, value: string | readonly string[] | null | undefined): void {
  const texts = [value ?? []].flat().filter(isSecret)
  if (texts.length) values.set(label, texts)
  else values.delete(label)
}

export const clearScrubValues = (): void => values.clear()

/** For a secret that can change, so that it is read anew for each text. The answered function removes it again. */
export function registerScrubSource(label: string, read: () => unknown): () => void {
  sources.set(label, read)
  return () => {
    if (sources.get(label) === read) sources.delete(label)
  }
}

const isSecret = (value: unknown): value is string =>
  typeof value === 'string' && value.length >= MIN_SECRET_LENGTH

/** Hides the secrets in a text. To shorten a text, do it after this, since half a secret isn't recognised. Calling it twice is fine. */
export function scrub(text: string): string {
  if (!text) return text
  return STEPS.reduce((clean, hide) => hide(clean), redact(hideKnownSecrets(text)))
}

const SEPARATOR = '\n\0\n'

/**
 * The texts in which a search may look. Secrets are taken out, or else somebody could guess them one character after the other by what
 * is found. The texts are cleaned as one, since that is much faster than one by one.
 */
export function searchableTexts(texts: readonly string[]): string[] {
  const [only = '', ...otherTexts] = texts
  if (!otherTexts.length) return texts.length ? [withoutMarks(scrub(only))] : []
  const clean = scrub(texts.join(SEPARATOR)).split(SEPARATOR)
  if (clean.length === texts.length) return clean.map(withoutMarks)
  // Something that looked like a secret began in one text and ended in another, so the texts have to be cleaned in smaller groups.
  const half = texts.length >> 1
  return [...searchableTexts(texts.slice(0, half)), ...searchableTexts(texts.slice(half))]
}

const withoutMarks = (text: string) => text.replace(/\[redacted[^\]]*\]/g, '\0')

export const scrubContent = (content: readonly SupportBlock[]): SupportBlock[] =>
  content.map(block => (block.type === 'text' ? { ...block, text: scrub(block.text) } : block))

function hideKnownSecrets(text: string): string {
  const labels = new Map<string, string>()
  for (const [label, texts] of values) {
    for (const each of texts) labels.set(each.toLowerCase(), label)
  }
  for (const [label, read] of sources) {
    const secret = readSafely(read)
    if (isSecret(secret)) labels.set(secret.toLowerCase(), label)
  }
  if (!labels.size) return text
  const secrets = [...labels.keys()].sort((a, b) => b.length - a.length).map(literally)
  return text.replace(
    new RegExp(secrets.join('|'), 'gi'),
    found => `[redacted ${labels.get(found.toLowerCase()) ?? 'secret'}]`,
  )
}

function readSafely(read: () => unknown): unknown {
  try {
    return read()
  } catch {
    return null
  }
}

const replacing =
  (shape: RegExp, mark: string) =>
  (text: string): string =>
    text.replace(shape, mark)

/** The order counts: later steps would only find parts of what the earlier ones hide. */
const STEPS: readonly ((text: string) => string)[] = [
  hideKeyBlocks,
  // "https://ann:cat@example.com". The lengths are limited, because long texts of such characters would take very long otherwise.
  replacing(/(?<=\b[a-z][a-z0-9+.-]{0,31}:\/\/)[^\s:@/?#"'`]{0,256}:[^\s@/?#"'`]{1,1024}@/gi, '[redacted]@'),
  // "https://ghp_1a2b…@github.com", with a token in place of the name.
  replacing(/(?<=\bhttps?:\/\/)(?=[a-z_-]{0,64}\d)[\w-]{20,256}@/gi, '[redacted]@'),
  hideWebTokens,
  replacing(/\b(bearer)[ \t]+[a-z0-9._~+/-]{16,}=*/gi, '$1 [redacted]'),
  replacing(
    /\b(authorization(?:\\*["'])?[ \t]*[:=][ \t]*(?:\\*["'])?basic)[ \t]+[a-z0-9+/]{6,}=*/gi,
    '$1 [redacted]',
  ),
  replacing(
    /\b(authorization(?:\\*["'])?[ \t]*[:=][ \t]*(?:\\*["'])?token)[ \t]+(?=[a-z_-]{0,64}\d)[\w.-]{16,}/gi,
    '$1 [redacted]',
  ),
  replacing(/\b(?:gh[pousr]_[A-Za-z0-9]{20,}|github_pat_\w{20,})/g, '[redacted github token]'),
  replacing(/\b(?:[sr]k_(?:live|test)_[A-Za-z0-9]{10,}|whsec_[A-Za-z0-9]{16,})/g, '[redacted api key]'),
  text => text.replace(/\bsk-[\w-]{20,}/g, key => (/\d/.test(key) ? '[redacted api key]' : key)),
  replacing(/\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/g, '[redacted aws key]'),
  replacing(/\bxox[abprs]-[A-Za-z0-9-]{10,}/g, '[redacted slack token]'),
  replacing(/\bAIza[\w-]{35}/g, '[redacted google key]'),
  replacing(
    /\b(?:glpat-[\w-]{20,}|npm_[A-Za-z0-9]{36}|hf_[A-Za-z0-9]{30,}|SG\.[\w-]{16,}\.[\w-]{16,}|dop_v1_[a-f0-9]{32,}|GOCSPX-[\w-]{20,}|xapp-[\w-]{20,}|\d{8,10}:AA[\w-]{32,})/g,
    '[redacted token]',
  ),
  replacing(
    /\b(?:dckr_pat_|dckr_oat_|ntn_|figd_|lin_api_|gsk_|xai-|pypi-|shpat_|sbp_)[\w-]{20,}/g,
    '[redacted token]',
  ),
  replacing(
    /\b(hooks\.slack\.com\/(?:services|workflows)|discord(?:app)?\.com\/api\/webhooks)\/[\w/-]+/g,
    '$1/[redacted]',
  ),
  hideInCommands,
  hideQuotedAssignments,
  hideBareAssignments,
]

/** Looks for the dot between a token's first two parts, and only then for its beginning. The other way round would take too long. */
function hideWebTokens(text: string): string {
  let clean = ''
  let copiedUpTo = 0
  for (const token of text.matchAll(/\.(?<=\b(eyJ[\w-]{8,})\.)eyJ[\w-]{8,}\.[\w-]*/g)) {
    clean += `${text.slice(copiedUpTo, token.index - (token[1]?.length ?? 0))}[redacted jwt]`
    copiedUpTo = token.index + token[0].length
  }
  return clean + text.slice(copiedUpTo)
}
