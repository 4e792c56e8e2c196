/** Sets up a program on this computer: finds it, installs it, signs it in or takes another second step, tests it. */
import type { InstallMethod, ProbeResult, ToolStatus } from '../../../main/integrations/tool-adapter'
import { ask } from '../../ui/data'
import { OS } from '../../ui/format'
import { type ToolOptions, testOutcome, useToolOperations } from './operations'

/** In characters. So much of a program's answer is quoted when its test prompt has failed. */
const MAX_REPLY_LENGTH = 160

export type LocalToolController = ReturnType<typeof useLocalTool>

export function useLocalTool({ toolId, enabled, onChanged }: ToolOptions) {
  const { integrations } = window.plovin!
  const { showStatus, changeState, run, ...tool } = useToolOperations<
    ToolStatus,
    'install' | 'sign_in' | 'test' | 'probe'
  >({
    toolId,
    enabled,
    read: () => integrations.localStatus(toolId),
    noAnswerText: `Couldn’t check ${OS.thisDevice} for the CLI.`,
    // Only signing in waits for the user. Other second steps install something, and go on without the panel.
    needsUser: (running, status) =>
      running === 'sign_in' && (status?.step2 === 'sign_in' || status?.step2 === 'account'),
  })
  return {
    ...tool,
    install: (method: InstallMethod) =>
      run('install', () => integrations.install(toolId, method), showStatus),
    async signIn(mode: string) {
      const isDone = await run('sign_in', () => integrations.signIn(toolId, mode), showStatus)
      // Some programs give up the last sign-in before they begin another.
      if (!isDone) tool.detect()
      return isDone
    },
    test: () =>
      run(
        'test',
        () => integrations.testConnection(toolId),
        result => {
          if (result.local) showStatus(result.local)
          changeState(testOutcome(result))
          onChanged()
        },
      ),
    probe: () =>
      run(
        'probe',
        () => integrations.runProbe(toolId),
        result => {
          changeState({ notice: { ok: result.ok, text: probeText(result) } })
          onChanged()
        },
      ),
    /** Sends a line to the running program, as a sign-in code. Answers whether it was sent. */
    async sendInput(text: string) {
      const result = await ask(
        () => integrations.sendInput(toolId, text),
        'Couldn’t send the code to the CLI.',
      )
      if (!result.ok) changeState({ error: result.error.message })
      return result.ok
    },
  }
}

const probeText = ({ ok, message, reply }: ProbeResult) =>
  ok || !reply ? message : `${message} — “${reply.slice(0, MAX_REPLY_LENGTH)}”`
