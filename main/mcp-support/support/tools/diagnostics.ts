// The tools that tell how the application on this computer is doing. None of them reads the files of a project.

import { type DiagnosticsPage, type DiagnosticsQuery, readEntries } from '../../../core/diagnostics'
import { liveChildren } from '../../../core/process'
import { shell } from '../../../core/shell'
import { searchableTexts } from '../scrub'
import type { SupportArgs, SupportTool, TextBlock } from '../tool'
import { appInfo, megabytes } from './app-info'
import { bad, givenArgs } from './arguments'
import { fits, jsonBlocks, textBlocks } from './results'
import { schema, text, wholeNumber } from './schema'
import { stageGitState, stageState } from './stages'

/**
 * These two lists feed only the schema of `logs_tail`. `logsTail` doesn't check the values again,
 * since arguments are checked against the schema before a tool runs.
 */
const LEVELS = ['info', 'warn', 'error'] as const
const KINDS = ['console', 'http', 'cli', 'uncaught', 'renderer'] as const
/** The log itself gives no more events at once. */
const MOST_EVENTS = 200

/**
 * Both stage tools share this. "" is refused by the schema, because `givenArgs` would otherwise
 * treat it as left out.
 */
const projectId = { ...text(100), minLength: 1 }

/**
 * The descriptions are what the assistant knows of each tool, and they repeat limits that the code
 * sets elsewhere: 200 events is `MOST_EVENTS`, and the default of 100 is in `logsTail`. Change
 * both together. The group is left out here because `diagnosticsTools` adds it.
 */
const TOOLS: Omit<SupportTool, 'group'>[] = [
  {
    name: 'app_info',
    description:
      'The application on this computer: version, runtimes, OS and architecture, locale, uptime, memory, connectivity, the signed-in account (email, role, account type; never tokens), the active workspace, the local MCP server (on or off, port) and whether it runs in test mode.',
    inputSchema: schema(),
    // The signal is handed on so that cancelling the call can also end the account request.
    run: async (_, { signal }) => jsonBlocks(await appInfo(signal)),
  },
  {
    name: 'logs_tail',
    description:
      'The app’s own log on this computer (main process and renderer: console, HTTP calls, CLI runs, crashes), newest page first. One JSON header line ({ total, returned, nextCursor, oldestKept }), then one event per line, oldest first. Up to 200 events per page; pass nextCursor back as cursor for the page before. Filters: since (ISO time), level (minimum), kind, search (case-insensitive). Tokens and vault secrets are already stripped.',
    inputSchema: schema({
      since: text(40, 'ISO time: only events at or after it.'),
      level: {
        type: 'string',
        enum: LEVELS,
        description: 'Minimum level (warn returns warn and error).',
      },
      kind: { type: 'string', enum: KINDS },
      search: text(200, 'Case-insensitive, over message, URL, binary and arguments.'),
      cursor: text(20, 'nextCursor of the previous page.'),
      limit: wholeNumber(1, MOST_EVENTS, 'Events per page (default 100).'),
    }),
    run: logsTail,
  },
  {
    name: 'stage_state',
    description:
      'What the stage screens hold in memory on this computer for a project (never loads or starts anything). Without stage: one row per stage in memory (number, name, kind, phase, run, working, error). With stage (its number in this project): that stage’s full state as its screen shows it, plus the step/check output kept here (last 200 lines each). Long text and lists are shortened to fit. A stage whose screen wasn’t opened since the app started isn’t in memory.',
    inputSchema: schema(
      {
        projectId,
        stage: wholeNumber(
          1,
          50,
          'Stage number in this project (its template decides which kind sits where).',
        ),
      },
      ['projectId'],
    ),
    run: stageState,
  },
  {
    name: 'stage_git_state',
    description:
      'Each stage’s git branch in the project’s checkout on this computer: branch, base, whether it exists, is checked out or merged, its last commit, commits ahead of the base, commits not pushed, and the last git error or work in flight. Local reads only (no fetch, no lock). Optional stage limits it to one stage number.',
    inputSchema: schema({ projectId, stage: wholeNumber(1, 50) }, ['projectId']),
    run: stageGitState,
  },
  {
    name: 'processes',
    description:
      'The processes that this application started and that still run (coding agents, git, docker, MCP servers…) with pid, executable name, start time and how long each has run, plus the application shell’s own processes (type, CPU %, memory).',
    inputSchema: schema(),
    run: processes,
  },
]

/**
 * Makes new objects on each call and leaves `TOOLS` as it is. Setting the group here keeps all of
 * these tools under the one permission.
 */
export const diagnosticsTools = (): SupportTool[] => TOOLS.map(tool => ({ ...tool, group: 'diagnostics' }))

/**
 * Checks what the schema can't express, then reads the log with fewer and fewer events until the
 * page can be sent. The filters and the cursor stay the same between the attempts.
 */
function logsTail(args: SupportArgs): TextBlock[] {
  // `limit` is taken out of the query because the loop lowers it, while `askedLimit` stays for the
  // note in the header. A null limit is dropped by `givenArgs` and so becomes 100 too.
  const { limit: askedLimit = 100, ...query } = givenArgs<DiagnosticsQuery>(args)
  const { since, cursor } = query
  if (since && Number.isNaN(Date.parse(since))) throw bad('since must be an ISO time.')
  // The cursor may hold digits only. An empty one never gets here, as `givenArgs` has dropped it
  // and the first page is read.
  if (cursor && !/^\d+$/.test(cursor)) throw bad('cursor has an unexpected format.')

  // When the page is too long to be sent, it is made anew with half as many events.
  let limit = askedLimit
  for (;;) {
    // The log is read again instead of cutting the finished text, so that `returned` and
    // `nextCursor` belong to the shorter page.
    const page = logPage(readEntries({ ...query, searchable: searchableTexts, limit }), askedLimit)
    // A single event can still be too long. It goes to `textBlocks` all the same, since the limit
    // can't sink below 1 and the loop would never end.
    if (fits(page) || limit === 1) return textBlocks(page, 'ask for fewer events (limit) or filter')
    // From 100 the attempts go on with 50, 25, 12, 6, 3 and 1.
    limit = Math.max(Math.floor(limit / 2), 1)
  }
}

/**
 * Puts the header and each event on a line of its own. `JSON.stringify` escapes the line breaks
 * within a message, so an event can't spread over two lines.
 */
function logPage({ entries, total, nextCursor, oldest }: DiagnosticsPage, askedLimit: number): string {
  // With 100 asked and 340 in total, a page halved to 50 events gets the note. With only 30 in
  // total, 30 events are all there are and it stays undefined, which `JSON.stringify` leaves out.
  const note =
    entries.length < Math.min(askedLimit, total)
      ? `Fewer than asked (${askedLimit}) to fit the page; pass nextCursor for the older ones.`
      : undefined
  const head = { total, returned: entries.length, note, nextCursor, oldestKept: oldest }
  return [head, ...entries].map(line => JSON.stringify(line)).join('\n')
}

async function processes(): Promise<TextBlock[]> {
  // If the shell can't list its processes, the list is empty and the child processes are still
  // told.
  const shellProcesses = await shell()
    .system.processes()
    .catch(() => [])
  // The children are sorted by `startedAt` as text, longest running first, so these times must
  // keep a form that sorts by time, such as ISO. Null for CPU or memory stays null, as rounding
  // would turn it into 0 and look like a measured value.
  return jsonBlocks({
    main: { pid: process.pid, uptimeSeconds: Math.round(process.uptime()) },
    children: liveChildren()
      .map(child => ({ ...child, runningSeconds: secondsSince(child.startedAt) }))
      .sort((a, b) => a.startedAt.localeCompare(b.startedAt)),
    shell: shellProcesses.map(({ pid, type, name, cpuPercent, workingSetKb }) => ({
      pid,
      type,
      name,
      cpuPercent: cpuPercent === null ? null : Math.round(cpuPercent * 10) / 10,
      memoryMb: workingSetKb === null ? null : megabytes(workingSetKb * 1024),
    })),
  })
}

/**
 * Whole seconds, rounded down: 2,900 ms give 2. A start that lies in the future, as after the
 * clock was set back, gives 0.
 */
const secondsSince = (time: string) => Math.max(0, Math.floor((Date.now() - Date.parse(time)) / 1000))
