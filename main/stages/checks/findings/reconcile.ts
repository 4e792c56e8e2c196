// Compares what an attempt of a check has found with the findings that are known from earlier attempts: which are new, which are there
// again, and which are gone. Only an attempt that has looked at the code can say that something is gone.

import { isMissing } from '../../../../common/finding-rules'
import type { FindingRecord, NewFinding } from '../records'
import { cap } from './cap'
import { withoutCount } from './condense'
import { fingerprint } from './fingerprint'

export interface Attempt {
  found: readonly NewFinding[]
  /** What the findings are called together: "ESLint problems" */
  noun: string
  hasLooked: boolean
  /** Ids of what the last attempt reported, if that couldn't look. This attempt replaces them. */
  blind: readonly string[]
  /** Why findings were dismissed in earlier runs, by fingerprint. */
  carry: ReadonlyMap<string, string>
}

interface Reconciled {
  /** Findings without a record. With a reason, the finding was dismissed in an earlier run, and stays so. */
  fresh: { finding: NewFinding; reason: string | null }[]
  /** Records of findings that were fixed, and are there again. */
  back: FindingRecord[]
  /** Records of open findings that are gone. */
  gone: FindingRecord[]
  /** Ids out of `Attempt.blind` that this attempt reports again, since it couldn't look either. */
  blind: string[]
}

export function reconcile(
  records: readonly FindingRecord[],
  { found, noun, hasLooked, blind, carry }: Attempt,
): Reconciled {
  const first = match(records, found)
  const dismissalReasons = new Map(
    first.unmatchedFindings.flatMap(finding => {
      const reason = carry.get(fingerprint(finding))
      // When the check couldn't look, a dismissal from an earlier run only counts for what the repository lacks, as a linter.
      return reason && (hasLooked || isMissing(finding.rule)) ? [[finding, reason] as const] : []
    }),
  )

  // Dismissed findings take up no places on the list. Otherwise the ones behind them would never come to light.
  const open = first.unmatchedFindings.filter(finding => !dismissalReasons.has(finding))
  const listed = first.matchedRecords.filter(({ resolution }) => resolution !== 'dismissed')
  // "12 more ESLint problems" may have a record from the last attempt, too.
  const second = match(first.unmatchedRecords, cap(open, noun, listed))

  const matchedRecords = [...first.matchedRecords, ...second.matchedRecords]
  return {
    fresh: [...second.unmatchedFindings, ...dismissalReasons.keys()].map(finding => ({
      finding,
      reason: dismissalReasons.get(finding) ?? null,
    })),
    back: matchedRecords.filter(({ resolution }) => resolution === 'fixed'),
    gone: second.unmatchedRecords.filter(
      ({ id, resolution }) => resolution === 'open' && (hasLooked || blind.includes(id)),
    ),
    blind: hasLooked ? [] : matchedRecords.filter(({ id }) => blind.includes(id)).map(({ id }) => id),
  }
}

interface Matches {
  matchedRecords: FindingRecord[]
  unmatchedRecords: FindingRecord[]
  unmatchedFindings: NewFinding[]
}

/** Open records are matched first, so that a finding isn't taken for an old one that was fixed. */
const ORDER = { open: 0, dismissed: 1, fixed: 2 } as const

/**
 * The end of a snippet. Where that is a program's output, it says why the program has failed, and the fingerprint only knows the beginning. Times
 * differ in each attempt, so figures don't count.
 */
const endOf = ({ snippet }: NewFinding): string =>
  (snippet ?? '')
    .replace(/[\d.]+/g, '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(-100)

/** Finds the record of each finding. Where several look the same, those on the same line belong together. */
function match(records: readonly FindingRecord[], found: readonly NewFinding[]): Matches {
  const unmatchedRecords = new Set(
    records.toSorted((one, other) => ORDER[one.resolution] - ORDER[other.resolution]),
  )
  const unmatchedFindings = new Set(found)
  const prints = new Map([...records, ...found].map(each => [each, fingerprint(each)]))
  const printsWithoutCount = new Map([...prints].map(([each, print]) => [each, withoutCount(print)]))
  // "no-var in several files (3)" is the same finding once only two are left. But when people have dismissed three, and now there are
  // four, they have to decide again.
  const isSame = (record: FindingRecord, finding: NewFinding) =>
    record.resolution === 'dismissed'
      ? prints.get(record) === prints.get(finding) && endOf(record) === endOf(finding)
      : printsWithoutCount.get(record) === printsWithoutCount.get(finding)

  const matchedRecords: FindingRecord[] = []
  for (const needsSameLine of [true, false]) {
    for (const finding of unmatchedFindings) {
      const record = [...unmatchedRecords].find(
        each => isSame(each, finding) && (!needsSameLine || each.line === finding.line),
      )
      if (!record) continue
      matchedRecords.push(record)
      unmatchedRecords.delete(record)
      unmatchedFindings.delete(finding)
    }
  }
  return {
    matchedRecords,
    unmatchedRecords: [...unmatchedRecords],
    unmatchedFindings: [...unmatchedFindings],
  }
}
