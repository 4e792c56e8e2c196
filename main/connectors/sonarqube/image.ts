// The image of SonarQube's MCP server, for those whose SonarQube doesn't run one itself.

import { type Env, OS } from '../../core/platform'
import { firstNonEmpty, run, which } from '../../core/process'
import type { Outcome, ToolContext } from '../../integrations'
import { readEngine } from '../docker/engine'
import { readConfig } from './settings'

/**
 * Has no tag, so Docker takes it as "latest".
 */
export const IMAGE = 'sonarsource/sonarqube-mcp'

const ANSWER_MS = 10_000
const REMOVE_MS = 60_000
/**
 * Kept in minutes because the timeout message quotes it. The pull gets 15 × 60,000 = 900,000 ms.
 */
const PULL_MINUTES = 15

export async function hasImage(env: Env): Promise<boolean> {
  const docker = await which('docker', env)
  if (!docker) return false
  const args = ['image', 'inspect', '--format', '{{.Id}}', IMAGE]
  // The command exits with 0 only if the image is on this machine. A stopped engine also gives
  // another code, so false alone doesn't prove that the image is missing.
  const { code } = await run(docker, args, { env, timeoutMs: ANSWER_MS, windowsHide: true })
  return code === 0
}

/** Downloads the image. A copy that is there already is removed first: it must be damaged, and Docker wouldn't replace it. */
export async function downloadImage({ env, signal, emit }: ToolContext): Promise<Outcome> {
  const failed = (message: string) => ({ ok: false, message })
  const sonar = await readConfig()
  if (!sonar) return failed('Add your SonarQube token first.')
  if (sonar.via === 'hosted') {
    return failed('This SonarQube hosts its own MCP server; there is nothing to download.')
  }
  // Both the engine's report and the path are needed: the report tells whether Docker is installed
  // and running, the path is what gets run.
  const { cli, running } = await readEngine(env)
  const docker = await which('docker', env)
  if (!cli || !docker) return failed(`Docker isn’t installed on ${OS.thisDevice}.`)
  if (!running) return failed('Docker isn’t running. Start it, then try again.')

  // One or two steps, in this order. If the removal fails, the pull isn't attempted.
  const steps = [
    ...((await hasImage(env)) ? [{ args: ['image', 'rm', IMAGE], timeoutMs: REMOVE_MS }] : []),
    { args: ['pull', IMAGE], timeoutMs: PULL_MINUTES * 60_000 },
  ]
  // The user sees plain "docker" instead of the full path that is run. With a copy present, this
  // reads "docker image rm sonarsource/sonarqube-mcp && docker pull sonarsource/sonarqube-mcp".
  const commands = steps.map(({ args }) => ['docker', ...args].join(' '))
  emit({ type: 'command', command: commands.join(' && ') })
  for (const { args, timeoutMs } of steps) {
    const result = await run(docker, args, {
      env,
      signal,
      timeoutMs,
      windowsHide: true,
      onShown: (stream, text) => emit({ type: 'line', stream, text }),
    })
    const { code, aborted, timedOut, stdout, stderr, spawnError = '' } = result
    // A successful step emits no exit event. There is one for the whole sequence: at the first
    // failure, or after the last step.
    if (code === 0) continue
    emit({ type: 'exit', code, ok: false })
    if (aborted) return failed('Download canceled.')
    // The message speaks of the download, so a removal that times out gets the general message
    // below.
    if (timedOut && args[0] === 'pull') return failed(`The download timed out after ${PULL_MINUTES} minutes.`)
    // Drops the image's name, the last argument: "image rm" or "pull" remains.
    const command = args.slice(0, -1).join(' ')
    return failed(firstNonEmpty(spawnError, stderr, stdout) || `docker ${command} exited with code ${code}.`)
  }
  emit({ type: 'exit', code: 0, ok: true })
  return { ok: true, message: 'SonarQube MCP server image downloaded.' }
}
