// Tells what an attempt of a check has changed in what is known of its findings. Only a check that has looked can say that
// something is gone.

import { isMissing } from '../../../../common/finding-rules'
import type { FindingRecord, NewFinding } from '../records'
import { cap } from './cap'
import { withoutCount } from './condense'
import { fingerprint } from './fingerprint'

export interface Attempt {
  found: readonly NewFinding[]
  /** "ESLint problems" */
  what: string
  looked: boolean
  /** What the last attempt reported that couldn't look, by id: the next one says it anew. */
  blind: readonly string[]
  /** Reasons of earlier runs' dismissals, by fingerprint. */
  carry: ReadonlyMap<string, string>
}

interface Reconciled {
  /** Not known yet. A reason: it was dismissed in an earlier run, and stays so. */
  fresh: { finding: NewFinding; reason: string | null }[]
  /** Was fixed, and is there again. */
  back: FindingRecord[]
  gone: FindingRecord[]
  /** Known findings that this attempt says it couldn't look for. */
  blind: string[]
}

export function reconcile(
  known: readonly FindingRecord[],
  { found, what, looked, blind, carry }: Attempt,
): Reconciled {
  const first = match(known, found)
  const reasons = new Map(
    first.fresh.flatMap(finding => {
      const reason = carry.get(fingerprint(finding))
      return reason && (looked || isMissing(finding.rule)) ? [[finding, reason] as const] : []
    }),
  )
  const open = first.fresh.filter(finding => !reasons.has(finding))
  // What was dismissed takes no place: the others must come to light some time.
  const listed = first.same.filter(({ resolution }) => resolution !== 'dismissed')
  // The one that stands for many may be the same as before.
  const second = match(first.others, cap(open, what, listed))
  const same = [...first.same, ...second.same]
  return {
    fresh: [...second.fresh, ...reasons.keys()].map(finding => ({
      finding,
      reason: reasons.get(finding) ?? null,
    })),
    back: same.filter(({ resolution }) => resolution === 'fixed'),
    gone: second.others.filter(
      ({ id, resolution }) => resolution === 'open' && (looked || blind.includes(id)),
    ),
    blind: looked ? [] : same.filter(({ id }) => blind.includes(id)).map(({ id }) => id),
  }
}

/** Among findings that look the same, those on their old lines come first, then those that wait for somebody. */
function match(known: readonly FindingRecord[], found: readonly NewFinding[]) {
  const others = new Set(known.toSorted((one, other) => AGE[one.resolution] - AGE[other.resolution]))
  const fresh = new Set(found)
  const prints = new Map([...known, ...found].map(each => [each, fingerprint(each)]))
  const uncounted = new Map([...prints].map(([each, print]) => [each, withoutCount(print)]))
  // People have dismissed only as many as they saw, so the count matters there. Whatever is left of other findings
  // isn't mended.
  const isSame = (old: FindingRecord, finding: NewFinding) => {
    const by = old.resolution === 'dismissed' ? prints : uncounted
    return by.get(old) === by.get(finding)
  }
  const same: FindingRecord[] = []
  for (const onLine of [true, false]) {
    for (const finding of fresh) {
      const old = [...others].find(each => isSame(each, finding) && (!onLine || each.line === finding.line))
      if (!old) continue
      same.push(old)
      others.delete(old)
      fresh.delete(finding)
    }
  }
  return { same, others: [...others], fresh: [...fresh] }
}

const AGE = { open: 0, dismissed: 1, fixed: 2 } as const
