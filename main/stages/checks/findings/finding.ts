// What a check reports, in the form that the pipeline service takes: it refuses a whole list for one title that is empty.

import { SETUP_RULE, TIMEOUT_RULE } from '../../../../common/finding-rules'
import { redact, shortened } from '../../../core/process'
import type { Found } from '../../common/records'
import { oneLine } from '../../common/text'
import { minutesText } from './words'

const LONGEST_TITLE = 160
export const LONGEST_SNIPPET = 400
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
    title: shown(oneLine(title, Number.POSITIVE_INFINITY), LONGEST_TITLE) ?? 'Problem without a description',
    file: file || null,
    line: line && Number.isSafeInteger(line) && line > 0 ? line : null,
    rule: rule || null,
    ...(snippet !== undefined && { snippet: shown(snippet?.trimEnd(), LONGEST_SNIPPET) }),
    fixHint: shown(fixHint?.trim(), LONGEST_HINT),
  }
}

/** Findings are uploaded. Half of a secret would be recognised by nobody, so it goes before the text is cut. */
export const shown = (text: string | null | undefined, longest: number): string | null =>
  (text && shortened(redact(text), longest)) || null

/** This computer lacks something: no agent can mend that. `what` is "docker", "sonarqube.token" */
export const setupFinding = (
  what: string,
  title: string,
  fixHint: string,
  severity: Found['severity'] = 'high',
): Found => finding({ severity, title, rule: `${SETUP_RULE}.${what}`, snippet: null, fixHint })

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
