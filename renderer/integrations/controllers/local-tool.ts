/** Sets up a program on this machine: finds it, installs it, takes its second step, tests it. */
import type { InstallMethod, ProbeResult, ToolStatus } from '../../../main/integrations/tool-adapter'
import { ask } from '../../ui/data'
import { OS } from '../../ui/format'
import { testOutcome, useToolOperations } from './operations'

const REPLY_LENGTH = 160

export type LocalToolController = ReturnType<typeof useLocalTool>

export function useLocalTool(toolId: string, enabled: boolean, onChanged: () => void) {
  const { integrations } = window.plovin!
  const { show, change, run, ...tool } = useToolOperations<
    ToolStatus,
    'install' | 'sign_in' | 'test' | 'probe'
  >({
    toolId,
    enabled,
    read: () => integrations.localStatus(toolId),
    unread: `Couldn’t check ${OS.thisDevice} for the CLI.`,
    // Where the second step is no account, something is installed, which goes on.
    needsUser: (running, status) =>
      running === 'sign_in' && (status?.step2 === 'sign_in' || status?.step2 === 'account'),
  })
  return {
    ...tool,
    install: (method: InstallMethod) => run('install', () => integrations.install(toolId, method), show),
    async signIn(mode: string) {
      const isDone = await run('sign_in', () => integrations.signIn(toolId, mode), show)
      // Some programs give up the last sign-in before they begin another.
      if (!isDone) tool.detect()
      return isDone
    },
    test: () =>
      run(
        'test',
        () => integrations.testConnection(toolId),
        result => {
          if (result.local) show(result.local)
          change(testOutcome(result))
          onChanged()
        },
      ),
    probe: () =>
      run(
        'probe',
        () => integrations.runProbe(toolId),
        result => {
          change({ notice: { ok: result.ok, text: probeText(result) } })
          onChanged()
        },
      ),
    /** A line for the program that runs; answers whether it took it. */
    async sendInput(text: string) {
      const result = await ask(
        () => integrations.sendInput(toolId, text),
        'Couldn’t send the code to the CLI.',
      )
      if (!result.ok) change({ error: result.error.message })
      return result.ok
    },
  }
}

const probeText = ({ ok, message, reply }: ProbeResult) =>
  ok || !reply ? message : `${message} — “${reply.slice(0, REPLY_LENGTH)}”`
