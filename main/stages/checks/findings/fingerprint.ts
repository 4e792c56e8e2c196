// The same finding has the same fingerprint in the next attempt and in later runs, even when it has moved to another line.

import type { NewFinding } from '../records'

/** How many characters of the snippet count. */
const SNIPPET_PART = 200

export const fingerprint = ({
  rule,
  file,
  title,
  snippet,
}: Pick<NewFinding, 'rule' | 'file' | 'title' | 'snippet'>): string =>
  [
    rule ?? '',
    file ?? '',
    title.trim().toLowerCase(),
    (snippet ?? '').replace(/\s+/g, ' ').trim().slice(0, SNIPPET_PART),
  ].join('|')
