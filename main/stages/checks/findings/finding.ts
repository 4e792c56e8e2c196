// Makes the findings that checks report. They get the form that the pipeline service takes: it would refuse a whole list of findings
// for a single title that is empty or too long.

import { SETUP_RULE, TIMEOUT_RULE } from '../../../../common/finding-rules'
import { redact, shortened } from '../../../core/process'
import type { Found } from '../../common/records'
import { oneLine } from '../../common/text'
import { LONGEST_SNIPPET, minutesText } from './words'

const LONGEST_TITLE = 160
const LONGEST_HINT = 600

export function finding({
  severity,
  title,
  file,
  line,
  rule,
  snippet,
  fixHint,
}: Pick<Found, 'severity' | 'title'> & Partial<Found>): Found {
  return {
    severity,
    title:
      publicExcerpt(oneLine(title, Number.POSITIVE_INFINITY), LONGEST_TITLE) ??
      'Problem without a description',
    file: file || null,
    line: line && Number.isSafeInteger(line) && line > 0 ? line : null,
    rule: rule || null,
    ...(snippet !== undefined && { snippet: publicExcerpt(snippet?.trimEnd(), LONGEST_SNIPPET) }),
    fixHint: publicExcerpt(fixHint?.trim(), LONGEST_HINT),
  }
}

/**
 * Shortens a text that will be uploaded, without the secrets in it. They are taken out first: what is left of a secret that was cut in
 * half wouldn't be recognised as one. Null: there is nothing to show.
 */
export const publicExcerpt = (text: string | null | undefined, longest: number): string | null =>
  (text && shortened(redact(text), longest)) || null

/** Says that this computer lacks something, which no agent can mend in the code. `topic` is "docker" or "sonarqube.token". */
export const setupFinding = (
  topic: string,
  title: string,
  fixHint: string,
  severity: Found['severity'] = 'high',
): Found => finding({ severity, title, rule: `${SETUP_RULE}.${topic}`, snippet: null, fixHint })

/** `excerpt` is what the program has printed last. */
export function timeoutFinding(
  key: string,
  name: string,
  limitMs: number,
  excerpt: string | null = null,
): Found {
  const limit = minutesText(limitMs)
  return finding({
    severity: 'high',
    title: `${name} didn’t finish in ${limit} (the time limit)`,
    rule: `${TIMEOUT_RULE}.${key}`,
    snippet: excerpt,
    fixHint: `It was still running when the testing time limit (${limit}) ended — that isn’t a failure of the code. Raise the limit in Test settings (for this project, or for one run; the app’s default is PLOVIN_TEST_TIMEOUT_MINUTES) and run the check again. If it hangs, the log shows where.`,
  })
}
