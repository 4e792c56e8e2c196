// The log of a run. Applications append to it, and read it from any line on. They rebuild from it what a stage has
// done, so each text has to come back exactly as it was sent.

import { sql } from 'kysely'
import { z } from 'zod'
import type { RunLogLine } from '../../main/session/records'
import type { House } from '../house'
import { answer, answerPage } from '../http/answers'
import { queryCursor, queryNumber, readBody } from '../http/body'
import { type App, allowed } from '../http/caller'
import { asDriver, runFor } from './store'

/** Both databases limit how many values one statement takes. */
const LINES_AT_ONCE = 1000
/**
 * A line may hold all logos of a product. Many such lines at once would keep everybody else waiting, and lie in the
 * server's memory for as long as nobody takes them.
 */
const PAGE_BYTES = 2 * 1024 * 1024

const Lines = z.object({
  chunks: z.array(
    z.object({
      stream: z.enum(['stdout', 'stderr', 'system']),
      text: z.string(),
      ts: z.string(),
      toolInvocationId: z.string().nullish(),
    }),
  ),
})

export function runLogRoutes(app: App, house: House): void {
  const { db } = house

  // Runs that have ended take lines too: what people do with a stage's result is written into its log.
  app.post('/runs/:id/logs', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const run = await runFor(db, caller, c.req.param('id'))
    const { chunks } = await readBody(c, Lines)

    // Refused when it was sent as work on a run that another computer has taken over.
    const lastSeq = await asDriver(house, caller, async tx => {
      // The run's row is changed first, which locks it: two that append at once get different numbers for their lines.
      const { log_lines: lastNumber } = await tx
        .updateTable('runs')
        .set(row => ({ log_lines: row('log_lines', '+', chunks.length) }))
        .where('id', '=', run.id)
        .returning('log_lines')
        .executeTakeFirstOrThrow()

      const firstNumber = lastNumber - chunks.length + 1
      const rows = chunks.map((chunk, index) => ({
        run_id: run.id,
        seq: firstNumber + index,
        stream: chunk.stream,
        tool_invocation_id: chunk.toolInvocationId || null,
        ts: chunk.ts,
        text: chunk.text,
      }))

      for (let start = 0; start < rows.length; start += LINES_AT_ONCE) {
        await tx
          .insertInto('run_logs')
          .values(rows.slice(start, start + LINES_AT_ONCE))
          .execute()
      }
      return lastNumber
    })
    return answer(c, { lastSeq }, 201)
  })

  app.get('/runs/:id/logs', async c => {
    const run = await runFor(db, c.get('caller'), c.req.param('id'))
    const limit = queryNumber(c, 'limit', { min: 1, max: 10_000, default: 100 })
    // `tail` asks for the last lines only: a log may be very long.
    const tail = queryNumber(c, 'tail', { min: 1, max: limit, default: run.log_lines })
    const { stream, toolInvocationId } = c.req.query()
    const matchingLines = db
      .selectFrom('run_logs')
      .where('run_id', '=', run.id)
      .where('seq', '>', queryCursor(c) ?? run.log_lines - tail)
      .$if(!!stream, rows => rows.where('stream', '=', stream as RunLogLine['stream']))
      .$if(!!toolInvocationId, rows => rows.where('tool_invocation_id', '=', toolInvocationId ?? ''))
      .orderBy('seq')

    const sizes = await matchingLines
      .select(sql<number>`octet_length(text)`.as('bytes'))
      .limit(limit)
      .execute()
    const count = linesInPage(sizes) ?? limit
    const lines: RunLogLine[] = await matchingLines
      .select(['seq', 'stream', 'text', 'ts', 'tool_invocation_id as toolInvocationId'])
      .limit(count + 1)
      .execute()
    return answerPage(c, lines, count, 'seq', line => line)
  })
}

/** How many of the lines fit into a page by their size, one at least. Undefined: all of them. */
function linesInPage(lines: { bytes: number }[]): number | undefined {
  let bytes = 0
  for (const [index, line] of lines.entries()) {
    bytes += line.bytes
    if (bytes > PAGE_BYTES) return Math.max(1, index)
  }
  return undefined
}
