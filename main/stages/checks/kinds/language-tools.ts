// What the tools of Python and Go have in common: how a check runs them, and what it says when they are missing.

import { OS } from '../../../core/platform'
import type { CheckContext } from '../definition'
import { setupFinding } from '../findings/finding'
import { configOf, singleFinding } from '../outcome'
import { commandLine } from '../repository/commands'
import { isInFolder } from '../repository/install'
import type { RepoFacts } from '../repository/records'
import { listFiles, TRACKED_AND_NEW } from '../repository/sources'
import type { Look } from './look'
import { judgeScript, outputOf, type ScriptCheck, type ScriptRun } from './script'

/** Picks the name for the language of a product that has no package.json. Null: it has one, or is in yet another language. */
export const languageOf = (
  { node, python, goModule }: Pick<RepoFacts, 'node' | 'python' | 'goModule'>,
  names: { python: string; go: string },
): string | null => {
  if (node) return null
  if (python) return names.python
  return goModule && names.go
}

/** Whether the product has files with such names. */
export const hasFiles = async (context: CheckContext, ...patterns: string[]): Promise<boolean> =>
  !!(await listFiles(context, ...TRACKED_AND_NEW, '--', ...patterns))?.length

interface ToolCommand {
  /** The tool's name for people: "go vet" */
  tool: string
  file: string
  args: string[]
  /** The check's own environment when missing. */
  env?: CheckContext['env']
  /** Gets each line of the output. Then the terminal shows none of it by itself. */
  onLine?(line: string): void
}

export async function runTool(
  context: CheckContext,
  { tool, file, args, env = context.env, onLine }: ToolCommand,
): Promise<ScriptRun> {
  const { timeoutMs, exec } = context
  const result = await exec(file, args, { timeoutMs, env, onLine, echo: !onLine })
  return {
    result,
    output: outputOf(result),
    config: configOf(context, tool, { command: commandLine(file, args) }),
  }
}

/** The outcome of a tool that lists problems with their files and lines. `success` is "found no problems". */
export async function lookByTool(
  context: CheckContext,
  tool: string,
  success: string,
  ran: ScriptRun,
): Promise<Look> {
  const check: ScriptCheck = {
    tool,
    passed: `${tool} ${success}`,
    failed: `${tool} failed`,
    hint: `The log has the output of ${tool}.`,
    // Its output names them with file and line, so each becomes a finding of its own.
    problems: true,
  }
  return {
    // Go's tools pass over folders that are modules of their own.
    covers: part => !tool.startsWith('go ') && isInFolder(part.dir, context.repo),
    outcome: await judgeScript(context, tool.replace(' ', '-'), check, ran),
  }
}

/** The look of a tool that this computer lacks, or that lacks something itself: `title` says what. */
export function missingTool(
  context: CheckContext,
  tool: string,
  hint: string,
  title: string = `${tool} isn’t installed on ${OS.thisDevice}`,
): Look {
  context.log(title, 'error')
  const finding = setupFinding(tool, title, hint)
  return { outcome: { ...singleFinding(finding, 'failed'), tool, config: configOf(context, tool) } }
}
