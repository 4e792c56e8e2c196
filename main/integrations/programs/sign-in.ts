// Runs a program that signs its user in, and reads from its output which page they have to open, and with which code.

import { basename } from 'node:path'
import { type ChildRunResult, explainFailure } from '../../core/process'
import type { Outcome, ToolContext } from '../tool-adapter'
import { runShown } from './run-shown'

const SIGN_IN_MS = 15 * 60_000

/** How to recognise in a program's output what the user has to do. */
interface PromptFormat {
  /** Whether an address can be the sign-in page. Without it, every address can. */
  acceptUrl?: (url: string) => boolean
  /** Matches a line that is a one-time code. */
  codePattern?: RegExp
  /** Whether the page is of no use without a code, so that the user is only sent there when there is one. */
  requireCode?: boolean
  /** Whether the user may paste a code into the program. */
  acceptsInput?: boolean
}

export async function runSignIn(
  bin: string,
  args: readonly string[],
  context: ToolContext,
  { acceptUrl = () => true, codePattern, requireCode = false, acceptsInput = false }: PromptFormat,
  onPrompt: (url: string, code: string | null) => void,
): Promise<ChildRunResult> {
  const { emit, setInput } = context
  let url: string | undefined
  let code: string | null = null
  let lastPrompt = ''

  const read = (line: string) => {
    url ??= addressesIn(line).find(acceptUrl)
    if (codePattern?.test(line)) code = line
    if (!url || (requireCode && !code) || lastPrompt === `${url} ${code}`) return
    lastPrompt = `${url} ${code}`
    emit({ type: 'prompt', url, code, input: acceptsInput })
    onPrompt(url, code)
  }

  const result = await runShown([basename(bin), ...args].join(' '), bin, args, context, {
    timeoutMs: SIGN_IN_MS,
    onStdin: acceptsInput ? write => setInput(write) : undefined,
    onLine: (_, text) => read(text.trim()),
  })
  setInput(null)
  return result
}

/** The addresses in a line. Those on this machine are left out: there the program itself listens, so they are no page to open. */
const addressesIn = (line: string): string[] =>
  (line.match(/https?:\/\/[^\s"'<>]+/g) ?? [])
    .map(address => address.replace(/[.,)]+$/, ''))
    .filter(
      address => URL.canParse(address) && !['localhost', '127.0.0.1'].includes(new URL(address).hostname),
    )

/** `explain` finds a better message in the output of a failed program, for failures that are common with the tool. */
export function signInOutcome(
  result: ChildRunResult,
  explain: (output: string) => string | false | undefined = () => undefined,
): Outcome {
  if (result.aborted) return { ok: false, message: 'Sign-in canceled.' }
  if (result.timedOut) return { ok: false, message: 'Sign-in timed out. Start it again.' }
  if (result.code === 0) return { ok: true, message: 'Signed in.' }
  const output = `${result.stderr}\n${result.stdout}`
  return { ok: false, message: explain(output) || explainFailure(result.spawnError ?? output) }
}
