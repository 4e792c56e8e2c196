// The log of a run: appended to while it works, and read from any place on. Its texts come back letter by letter, since
// applications rebuild from them what a stage has done.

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
 * A line may hold all logos of a product. Many such lines at once would keep everybody else waiting, and lie in the server's
 * memory for as long as nobody takes them.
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

  // Closed runs take lines too: what people do with a stage's result is written down there.
  app.post('/runs/:id/logs', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const run = await runFor(db, caller, c.req.param('id'))
    const { chunks } = await readBody(c, Lines)
    const lastSeq = await asDriver(house, caller, async tx => {
      // Counting first keeps two that append at once apart.
      const { log_lines: last } = await tx
        .updateTable('runs')
        .set(row => ({ log_lines: row('log_lines', '+', chunks.length) }))
        .where('id', '=', run.id)
        .returning('log_lines')
        .executeTakeFirstOrThrow()
      const first = last - chunks.length + 1
      const rows = chunks.map((chunk, index) => ({
        run_id: run.id,
        seq: first + index,
        stream: chunk.stream,
        tool_invocation_id: chunk.toolInvocationId || null,
        ts: chunk.ts,
        text: chunk.text,
      }))
      for (let at = 0; at < rows.length; at += LINES_AT_ONCE) {
        await tx
          .insertInto('run_logs')
          .values(rows.slice(at, at + LINES_AT_ONCE))
          .execute()
      }
      return last
    })
    return answer(c, { lastSeq }, 201)
  })

  app.get('/runs/:id/logs', async c => {
    const run = await runFor(db, c.get('caller'), c.req.param('id'))
    const limit = queryNumber(c, 'limit', { min: 1, max: 10_000, default: 100 })
    // For those who only follow the end of a log, which may be very long.
    const tail = queryNumber(c, 'tail', { min: 1, max: limit, default: run.log_lines })
    const { stream, toolInvocationId } = c.req.query()
    const asked = db
      .selectFrom('run_logs')
      .where('run_id', '=', run.id)
      .where('seq', '>', queryCursor(c) ?? run.log_lines - tail)
      .$if(!!stream, rows => rows.where('stream', '=', stream as RunLogLine['stream']))
      .$if(!!toolInvocationId, rows => rows.where('tool_invocation_id', '=', toolInvocationId ?? ''))
      .orderBy('seq')
    const sizes = await asked.select(sql<number>`octet_length(text)`.as('bytes')).limit(limit).execute()
    const count = linesInPage(sizes) ?? limit
    const lines: RunLogLine[] = await asked
      .select(['seq', 'stream', 'text', 'ts', 'tool_invocation_id as toolInvocationId'])
      .limit(count + 1)
      .execute()
    return answerPage(c, lines, count, 'seq', line => line)
  })
}

/** How many of the lines go into a page, one at least. Undefined: all. */
function linesInPage(lines: { bytes: number }[]): number | undefined {
  let bytes = 0
  for (const [at, line] of lines.entries()) {
    bytes += line.bytes
    if (bytes > PAGE_BYTES) return Math.max(1, at)
  }
  return undefined
}
