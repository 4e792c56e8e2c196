// The tools with which support reads the project files that the user has shared. None of them changes anything or runs a program of
// the project.

import type { SupportArgs, SupportCall, SupportTool, TextBlock } from '../tool'
import { checkAborted } from '../tools/arguments'
import { cut, jsonBlocks } from '../tools/results'
import { schema, text, wholeNumber } from '../tools/schema'
import { checkoutOf } from './checkouts'
import { gitDiff } from './git-diff'
import { gitLog, gitStatus } from './git-status'
import { listDir } from './list-folder'
import { BLOCKED_NOTE } from './never-shared'
import { readCodeFile } from './read-file'
import { searchCode } from './search'

/**
 * An empty id is ruled out by the schema itself. The dispatcher looks up `args.projectId` among
 * the allowed projects before it starts a code tool, so each tool here that takes a project must
 * use exactly this name.
 */
const projectId = { ...text(100, 'Project id (from code_roots).'), minLength: 1 }
/**
 * There is no `minLength` here, so an empty path fits the schema, and `code_list_dir` shows it as
 * “.”. `code_read_file` needs a file and adds the limit itself.
 */
const path = (what: string) => text(1000, `${what} Relative to the checkout root, “/”-separated.`)
const ref = (what: string) => ({ ...text(200, what), minLength: 1 })
const flag = { type: 'boolean' }

// These make the line with which the user's list shows a call: "git diff main..feature -- src/app.ts".

/** An argument as that line shows it, cut to `length`. */
const short = (value: unknown, length = 120): string =>
  cut(typeof value === 'string' ? value : '', length, () => '…')
/**
 * Gives nothing at all for a missing, empty or non-string value, so that no lone “ in ” or “ -- ”
 * is left at the end of the line.
 */
const withPrefix = (mark: string, value: unknown) => (short(value) ? `${mark}${short(value, 80)}` : '')
/**
 * The first case that fits wins: `staged` hides `base` and `head`, and `head` counts only with a
 * `base`. So `base` 'main' with `head` 'feature' gives "main..feature", `base` 'main' alone gives
 * "main", and without any of the three it is "worktree".
 */
const comparisonOf = ({ staged, base, head }: SupportArgs): string => {
  if (staged) return 'staged'
  return base ? short(base, 40) + (head ? `..${short(head, 40)}` : '') : 'worktree'
}

/**
 * `group` is left out because `codeTools` sets it for the whole list. `summarize` is optional in
 * `SupportTool`, but the user's list shows its text for calls of this group, so a tool without it
 * doesn't compile here.
 */
type CodeTool = Omit<SupportTool, 'group'> & Required<Pick<SupportTool, 'summarize'>>

/**
 * The dispatcher checks the arguments against `inputSchema` before it calls `summarize` or `run`.
 * Limits stand both in the description and in the schema, as with depth 1–3 and `wholeNumber(1,
 * 3)`, so they have to be changed together.
 */
const TOOLS: CodeTool[] = [
  {
    name: 'code_roots',
    description:
      'The projects whose checkout the person allowed you to read on this computer: projectId, name, the checkout folder and whether it is there. Every other code_* tool takes one of these projectIds.',
    inputSchema: schema({}),
    summarize: () => 'allowed projects',
    run: listRoots,
  },
  {
    name: 'code_list_dir',
    description: `A folder of the checkout as a tree: each entry's path, type (file, dir, symlink) and size. depth 1–3 (default 1), at most 1,000 entries; node_modules and .git are listed but not walked; symlinks aren't followed. Blocked files show as blocked: true, without size. ${BLOCKED_NOTE}`,
    inputSchema: schema(
      { projectId, path: path('Folder to list (default: the root).'), depth: wholeNumber(1, 3) },
      ['projectId'],
    ),
    // `path` 'src' with `depth` 2 gives "src (depth 2)"; without both it is ".". The default depth
    // isn't written out.
    summarize: args =>
      (short(args.path) || '.') + (typeof args.depth === 'number' ? ` (depth ${args.depth})` : ''),
    run: listDir,
  },
  {
    name: 'code_read_file',
    description: `Lines of a text file of the checkout, numbered: from startLine (default 1), at most maxLines (default 400, up to 1,000) and about 115,000 characters; "next" says where to continue. Refused: binary or non-UTF-8 files (binary_file), files over 5 MiB (too_large), paths outside the checkout or through a symlink that leaves it (outside_checkout), and blocked files (blocked_path). ${BLOCKED_NOTE}`,
    inputSchema: schema(
      {
        projectId,
        path: { ...path('File to read.'), minLength: 1 },
        startLine: wholeNumber(1, 10_000_000),
        maxLines: wholeNumber(1, 1000),
      },
      ['projectId', 'path'],
    ),
    summarize: args => short(args.path) + (typeof args.startLine === 'number' ? `:${args.startLine}` : ''),
    run: readCodeFile,
  },
  {
    name: 'code_search',
    description: `Searches the checkout's text files (tracked and untracked, not git-ignored ones) with git grep: each hit's path, line number and line (cut at 400 characters). query is a fixed string, or an extended regular expression with regex: true; ignoreCase optional; path narrows to a folder or file. At most maxResults hits (default 100, up to 300). Hits in blocked files or in files holding a private key are left out (counted in "withheld"); of a line with a secret, only a fixed string finds what is shown. ${BLOCKED_NOTE}`,
    inputSchema: schema(
      {
        projectId,
        query: { ...text(300), minLength: 1 },
        regex: flag,
        ignoreCase: flag,
        path: path('Folder or file to search in (default: the whole checkout).'),
        maxResults: wholeNumber(1, 300),
      },
      ['projectId', 'query'],
    ),
    // The query is cut to 80 characters here. The dispatcher then scrubs the whole line and cuts
    // it to 200.
    summarize: args => `“${short(args.query, 80)}”${withPrefix(' in ', args.path)}`,
    run: searchCode,
  },
  {
    name: 'code_git_status',
    description:
      'git status of the checkout (read-only: the index is never rewritten): the branch line (with ahead/behind), HEAD, and each changed or untracked file with its two-letter porcelain code, at most 1,000. Blocked files are listed by name with blocked: true.',
    inputSchema: schema({ projectId }, ['projectId']),
    summarize: () => 'git status',
    run: gitStatus,
  },
  {
    name: 'code_git_log',
    description:
      'Commits of the checkout, newest first: sha, author, date, parents and subject. ref is a branch, tag or commit (default HEAD; no options or ranges); path narrows to commits touching it; limit 1–100 (default 30); skip to page.',
    inputSchema: schema(
      {
        projectId,
        ref: ref('Branch, tag or commit to start from (default HEAD).'),
        path: path('Only commits that touched this path.'),
        limit: wholeNumber(1, 100),
        skip: wholeNumber(0, 1_000_000),
      },
      ['projectId'],
    ),
    summarize: args => `git log ${short(args.ref, 60) || 'HEAD'}${withPrefix(' -- ', args.path)}`,
    run: gitLog,
  },
  {
    name: 'code_git_diff',
    description: `A diff of the checkout (no external diff tools or textconv): with nothing set, the working tree against the index; staged: the index against HEAD (or base); base: the working tree against base; base + head: between two commits. path narrows it; stat: a --stat summary instead of the patch. Lists the changed files first; blocked files and files holding a private key are withheld (named, never shown), at most 300 files. ${BLOCKED_NOTE}`,
    inputSchema: schema(
      {
        projectId,
        base: ref('Branch, tag or commit to compare from.'),
        head: ref('Branch, tag or commit to compare to (needs base).'),
        staged: flag,
        path: path('Only this file or folder.'),
        stat: flag,
      },
      ['projectId'],
    ),
    summarize: args =>
      `git diff ${comparisonOf(args)}${withPrefix(' -- ', args.path)}${args.stat === true ? ' --stat' : ''}`,
    run: gitDiff,
  },
]

/**
 * Each call gives a new list with new tool objects, though their schemas are still the shared
 * ones. The group ties the tools to the user's switch for project files, which the dispatcher
 * looks at before and after a run.
 */
export const codeTools = (): SupportTool[] => TOOLS.map(tool => ({ ...tool, group: 'code' }))

/**
 * The dispatcher can't check a project here, as the call names none; what is listed comes from
 * `allowedProjects()` alone. With nothing allowed, the list is empty and only the note remains.
 */
async function listRoots(_: SupportArgs, { signal, allowedProjects }: SupportCall): Promise<TextBlock[]> {
  const projects: object[] = []
  for (const { projectId, name, root } of allowedProjects()) {
    checkAborted(signal)
    const checkout = await checkoutOf(projectId)
    // `checkout` is true only if the checkout found now has the same folder as the shared project.
    // A missing checkout and one in another folder both give false, and the project stays in the
    // list.
    projects.push({ projectId, name, root, checkout: checkout?.display === root })
  }
  return jsonBlocks({ projects, note: BLOCKED_NOTE })
}
