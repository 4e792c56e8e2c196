// Adds the VASK commands to OpenCode when a stage that runs there needs them.

import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { onceAtATime } from '../../../core/once-at-a-time'
import type { Env } from '../../../core/platform'
import { explainFailure, run, which } from '../../../core/process'
import { fail, inIntegrations, ok, type Result } from '../../../core/result'
import { newer } from '../../programs/versions'
import { readInstall } from './installed'
import { cliVersionOf } from './package'

const INSTALL_MS = 2 * 60_000

type Installed = Result<{ installed: boolean }>

/** The folder of the user's own settings and commands for OpenCode. */
export const opencodeFolder = (env: Env): string =>
  env.OPENCODE_HOME || join(homedir(), '.config', 'opencode')

/** Installs the commands that OpenCode lacks, as "vask-start". The answer's `installed` is false when all were there already. */
export async function ensureOpenCodeCommands(env: Env, commands: readonly string[]): Promise<Installed> {
  // A function, because the folder is looked at twice: before installing, and again afterwards to
  // see what the installation really brought. "vask-start" is looked for as
  // `commands/vask-start.md`.
  const missing = () =>
    commands.filter(command => !existsSync(join(opencodeFolder(env), 'commands', `${command}.md`)))
  if (!missing().length) return ok({ installed: false })
  const result = await installForOpenCode(env)
  const stillMissing = missing().map(command => `/${command}`)
  // A failed installation is passed on with its own reason. The message below is for one that
  // succeeded and still left a command out, which means that this version of the program doesn't
  // have it.
  if (!result.ok || !stillMissing.length) return result
  const message = `The installed VASK CLI doesn’t ship ${stillMissing.join(', ')} for OpenCode. Update VASK in Integrations.`
  return fail('vask_outdated', message, { way: inIntegrations('vask') })
}

/**
 * Takes no list of commands, since the program installs its whole set. That lets stages that ask
 * at the same moment share one run, while each checks its own commands afterwards.
 */
const installForOpenCode = onceAtATime(async (env: Env): Promise<Installed> => {
  const bin = await which('vask', env)
  if (!bin) {
    const message =
      'This stage runs on OpenCode, and the VASK CLI isn’t installed to add its commands there. Set up VASK in Integrations.'
    return fail('missing', message, { way: inIntegrations('vask') })
  }
  // The path found may be a link, but the version is read from package.json two levels above the
  // real file: for `/x/vask/bin/cli.js` that is `/x/vask/package.json`. If the link can't be
  // resolved, the path is tried as it is.
  const cliVersion = await cliVersionOf(await realpath(bin).catch(() => bin))
  const { version } = await readInstall(cliVersion)
  // Equal versions, or one that is unknown, don't stop the installation.
  if (version && cliVersion && newer(version, cliVersion)) {
    const message = `This stage runs on OpenCode, which doesn’t have the VASK commands. Installing them would replace Claude Code’s v${version} with the CLI’s older v${cliVersion} — update VASK in Integrations first.`
    return fail('vask_outdated', message, { way: inIntegrations('vask') })
  }
  const result = await run(bin, ['install', '--opencode', '--quiet'], {
    env: { ...env, VASK_SKIP_POSTINSTALL: '1' },
    timeoutMs: INSTALL_MS,
  })
  if (result.code === 0) return ok({ installed: true })
  const reason = explainFailure(result)
  return fail('vask_failed', `Couldn’t install the VASK commands into OpenCode: ${reason}`)
})
