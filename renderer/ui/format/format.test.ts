/*
 * Runs the formatters through tables of calls, each with the exact result expected, and sends
 * every row through one shared helper. The rows gather at the borders where a unit, a rounding or
 * a fallback changes, since several formatters look alike and differ only there. Dates are built
 * from local parts and ages are measured from a fixed `now`, so the texts depend neither on the
 * machine's time zone nor on the day of the run.
 */
import { describe, expect, test } from 'vitest'
import * as format from '.'

/**
 * Parameters of type `never[]` let functions with quite different signatures share one table. The
 * price is that the compiler doesn't check a row's arguments against its formatter.
 */
type Formatter = (...args: never[]) => unknown
type Case = [formatter: Formatter, args: unknown[], shown: unknown]
/**
 * `toBe` keeps null, an empty text and a dash apart, which matters because the formatters differ
 * in what they give for a missing value.
 */
const run = ([formatter, args, shown]: Case) => expect(formatter(...(args as never[]))).toBe(shown)

/**
 * The month counts from zero. The result is a UTC text, which the formatters turn back into the
 * same local time.
 */
const local = (...parts: [number, number, number, number?, number?, number?]) =>
  new Date(...parts).toISOString()
const march5 = local(2026, 2, 5, 14, 7)

describe('times', () => {
  // An unreadable time gives a dash from the date formatters but an empty text from `clockTime`,
  // which also drops one leading zero: 00:07 becomes 0:07. `formatDateTime` and `formatWhen`
  // differ in the comma and in whether the year is shown by default.
  test.each<Case>([
    [format.formatDate, [march5], 'Mar 5'],
    [format.formatDate, [march5, { withYear: true }], 'Mar 5, 2026'],
    [format.formatDate, ['soon'], '—'],
    [format.formatDateTime, [march5], 'Mar 5, 2026 14:07'],
    [format.formatDateTime, [local(2026, 2, 5, 0, 5), { withYear: false }], 'Mar 5 00:05'],
    [format.formatDateTime, [null], '—'],
    [format.formatWhen, [march5], 'Mar 5, 14:07'],
    [format.formatWhen, [march5, { withYear: true }], 'Mar 5, 2026, 14:07'],
    [format.clockWithSeconds, ['2026-03-05T09:07:03'], '09:07:03'],
    [format.clockTime, [local(2026, 2, 5, 9, 5)], '9:05'],
    [format.clockTime, [local(2026, 2, 5, 0, 7)], '0:07'],
    [format.when, [local(2026, 0, 5, 15, 4, 5)], 'Jan 5, 03:04:05 PM'],
    [format.clockTime, ['soon'], ''],
  ])('%o %j: %s', (...each) => run(each))

  const SECOND = 1000
  const MINUTE = 60 * SECOND
  const HOUR = 60 * MINUTE
  // A Thursday at 14:00. An age of 14 hours and a minute is therefore 23:59 of the day before,
  // which tests calendar days rather than spans of 24 hours.
  const now = new Date(2026, 2, 12, 14, 0).getTime()
  // Gives both arguments, the time and the `now` it is measured from. A negative age is a time in
  // the future, as when two clocks disagree.
  const ago = (ms: number) => [new Date(now - ms).toISOString(), now]

  // `relativeTime` rounds each unit from the one before: 59.5 minutes become 60, hence "1 h ago".
  // `updatedLabel` rounds down, so a millisecond short of an hour is still "59m ago". Weekday
  // names reach back six days; at seven the name would be today's own, so the date takes over.
  test.each<Case>([
    [format.relativeTime, ago(-HOUR), 'just now'],
    [format.relativeTime, ago(29 * SECOND), 'just now'],
    [format.relativeTime, ago(59.5 * MINUTE), '1 h ago'],
    [format.relativeTime, ago(23.5 * HOUR), '1 d ago'],
    [format.relativeTime, ago(40 * 24 * HOUR), 'Jan 31, 2026'],
    [format.relativeTime, [undefined], '—'],
    [format.compactRelativeTime, ago(5 * MINUTE), '5m'],
    [format.compactRelativeTime, ago(0), 'now'],
    [format.updatedLabel, ago(-HOUR), 'just now'],
    [format.updatedLabel, ago(HOUR - 1), '59m ago'],
    [format.updatedLabel, ago(24 * HOUR - 1), '23h ago'],
    [format.updatedLabel, ago(24 * HOUR), 'Mar 11'],
    [format.updatedLabel, [null], '—'],
    [format.lastSeenLabel, ago(59 * MINUTE), '59 min ago'],
    [format.lastSeenLabel, ago(61 * MINUTE), '1 h ago'],
    [format.lastSeenLabel, ago(14 * HOUR + MINUTE), 'Yesterday'],
    [format.lastSeenLabel, ago(6 * 24 * HOUR), 'Fri'],
    [format.lastSeenLabel, ago(7 * 24 * HOUR), 'Mar 5'],
    [format.conversationTime, ago(-HOUR), '15:00'],
    [format.conversationTime, ago(24 * HOUR), 'Yesterday'],
    [format.conversationTime, [undefined], ''],
    [format.dayLabel, ago(-26 * HOUR), 'Today'],
    [format.dayLabel, ago(14 * HOUR + MINUTE), 'Yesterday'],
    [format.dayLabel, ago(6 * 24 * HOUR), 'Friday'],
    [format.dayLabel, ago(7 * 24 * HOUR), 'Mar 5'],
    [format.dayLabel, ago(100 * 24 * HOUR), 'Dec 2, 2025'],
    [format.liveLabel, [null], 'Live'],
    [format.liveLabel, [now - 59.4 * SECOND, now], 'Live · updated 59s ago'],
    [format.liveLabel, [now - 59.6 * SECOND, now], 'Live · updated 1 min ago'],
  ])('%o %j: %s', (...each) => run(each))

  // `formatDuration` rounds 59,600 ms to 60 s and carries it into the minutes, while `duration`
  // cuts 59,999 ms to 59 s. A negative span is a dash in the first and 0s in the second. Hours
  // aren't gathered into days: 90,061 s are 25 h and 1 min.
  test.each<Case>([
    [format.formatDuration, [59_600], '1m 00s'],
    [format.formatDuration, [3_660_000], '1h 01m'],
    [format.formatDuration, [-1], '—'],
    [format.duration, [59_999], '59s'],
    [format.duration, [-5000], '0s'],
    [format.duration, [90_061_000], '25h 01m'],
    [format.seconds, [null], ''],
    [format.seconds, [999], '1.00s'],
    [format.seconds, [1150], '1.2s'],
  ])('%o %j: %s', (...each) => run(each))
})

// Amounts just below a border keep the smaller unit even when rounding fills it: 999,600 tokens
// are "1000k" and 1,048,575 bytes "1024.0 KB". File sizes step by 1024, but free space by 1000, so
// 1e12 bytes are 1 TB. Costs under a cent are shown as less than a cent, not as zero.
test.each<Case>([
  [format.formatCount, [12_345.4], '12,345'],
  [format.counted, [1, 'run'], '1 run'],
  [format.counted, [0, 'repository', 'repositories'], '0 repositories'],
  [format.tokenCount, [1499], '1k'],
  [format.tokenCount, [999_600], '1000k'],
  [format.tokenCount, [1_250_000], '1.25M'],
  [format.tokenCount, [2_000_000], '2M'],
  [format.formatTokens, [12_400], '12K'],
  [format.formatTokens, [1e6], '1.0M'],
  [format.formatTokens, [1e9], '1.0B'],
  [format.formatCost, [1.5], 'US$1.50'],
  [format.formatCost, [0], null],
  [format.formatCost, [0.004], '<US$0.01'],
  [format.formatPartCost, [1.5], '$1.50'],
  [format.formatUsd, [0.004], '<$0.01'],
  [format.formatUsd, [1234.5], '$1,234.50'],
  [format.formatUsd, [12_345.6], '$12,346'],
  [format.formatBytes, [-1], '—'],
  [format.formatBytes, [1023], '1023 B'],
  [format.formatBytes, [1024], '1.0 KB'],
  [format.formatBytes, [1_048_575], '1024.0 KB'],
  [format.formatBytes, [1_048_576], '1.0 MB'],
  [format.kb, [1536], '1.5 KB'],
  [format.kb, [2048], '2 KB'],
  [format.sizeLabel, [1536], '2 KB'],
  [format.sizeLabel, [1_048_576], '1.0 MB'],
  [format.updateSize, [0], null],
  [format.updateSize, [1536], '2 KB'],
  [format.updateSize, [1_572_864], '1.5 MB'],
  [format.updateSize, [10_485_760], '10 MB'],
  [format.formatFreeSpace, [undefined], null],
  [format.formatFreeSpace, [9.5e9], '9.5 GB free'],
  [format.formatFreeSpace, [1e12], '1 TB free'],
])('%o %j: %s', (...each) => run(each))

describe('stages and tools', () => {
  // `stageStatuses` is empty, so the total of 10 can come only from `stageCount`.
  const card = { state: 'running', stageCount: 10, stageStatuses: [], currentStage: 3 } as const

  // A card in production shows the total in place of its current stage, 10 rather than 3. A
  // running stage says "now" although it has a last run. Stage 11 has no screen and leads to the
  // pipeline, and the first stage is found by number, not by its place in the list. A tool without
  // a known label appears under its own id.
  test.each<Case>([
    [format.cardStageLabel, [{ ...card, currentStageName: 'Screen flow' }], 'Stage 3 of 10 · Screen flow'],
    [format.cardStageLabel, [{ ...card, currentStageName: '' }], 'Stage 3 of 10'],
    [format.cardStageLabel, [{ ...card, state: 'in_production' }], 'Stage 10 of 10 · In production'],
    [format.stageWhen, [{ status: 'running', lastRunAt: march5 }], 'now'],
    [format.stageWhen, [{ status: 'done', lastRunAt: march5 }], 'Mar 5'],
    [format.stagePath, [{ number: 7 }], '/pipeline/stage/7'],
    [format.stagePath, [{ number: 11 }], '/pipeline'],
    [
      format.firstStagePath,
      [{ stages: [{ number: 2 }, { number: 1, kind: 'premise' }] }],
      '/pipeline/stage/1',
    ],
    [format.firstStagePath, [{ stages: [] }], '/pipeline'],
    [format.wantsAutoStart, [format.AUTO_START], true],
    [format.wantsAutoStart, [null], false],
    [format.shortRepo, ['git@git.example:halden/tidewatch.git'], 'halden/tidewatch'],
    [format.shortRepo, [' https://git.example/halden/tidewatch/ '], 'halden/tidewatch'],
    [format.shortRepo, ['halden/tidewatch'], 'halden/tidewatch'],
    [format.toolsLabel, [['claude_code', 'own_tool']], 'Claude Code + own_tool'],
    [format.chipStatus, ['token_expiring'], 'warning'],
    [format.chipStatus, [undefined], 'off'],
  ])('%o %j: %s', (...each) => run(each))
})
