// Answers the screens that set tools up. To install one or to sign in, they name a tool, a method or a mode that this side
// knows: nothing of that becomes part of a command. Settings, such as a host's address, are checked by the tool's connector.

import { handle, pushTo } from '../../core/bridge/handlers'
import { IntegrationsChannels } from '../../core/bridge/integrations'
import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import { type ModelChoice, models, setDefaultModel } from '../../session'
import type { ShellWindow } from '../../shell/types'
import type { PlovinModels } from '../answers'
import { laterAreas } from '../later-areas'
import { testConnection } from './connection-test'
import { listHere } from './list'
import { cancel, cancelAll, sendInput } from './lock'
import { type Emit, install, localStatus, runProbe, signIn } from './programs'
import {
  disconnect,
  mcpAuthorize,
  mcpConfigure,
  mcpInstallServer,
  mcpOpenApp,
  mcpStatus,
  rotateToken,
  slackChannels,
  slackSendTest,
} from './services'
import { get, listChecks } from './workspace-records'

/**
 * Connects each request of the screens to the function that answers it. Arguments arrive as
 * unknown values, so tool ids, methods, modes and typed lines go through `text` first, and the
 * functions behind them decide whether they know the value.
 */
export function registerIntegrationsHandlers(): void {
  // This one channel carries events from here to a window, so it is taken out of those that answer
  // requests.
  const { terminalEvent, ...channels } = IntegrationsChannels
  // Binds the output of an operation to the window that asked for it.
  const toWindow =
    (from: ShellWindow): Emit =>
    event =>
      pushTo(from, terminalEvent, event)

  handle(channels.list, () => listHere())
  handle(channels.get, (_, tool) => get(text(tool)))
  handle(channels.listChecks, (_, tool) => listChecks(text(tool)))
  // Only a real `true` limits this to the computer: a missing value or the string 'true' counts as
  // false.
  handle(channels.disconnect, (_, tool, onlyHere) => disconnect(text(tool), onlyHere === true))
  handle(channels.testConnection, (_, tool) => testConnection(text(tool)))

  handle(channels.localStatus, (_, tool) => localStatus(text(tool)))
  handle(channels.install, (from, tool, method) => install(text(tool), text(method), toWindow(from)))
  handle(channels.signIn, (from, tool, mode) => signIn(text(tool), text(mode), toWindow(from)))
  handle(channels.runProbe, (from, tool) => runProbe(text(tool), toWindow(from)))
  // This doesn't wait for the tool's lock, because it has to reach the operation that holds it.
  // The same goes for `cancel`.
  handle(channels.sendInput, (_, tool, line) => sendInput(text(tool), text(line)))
  handle(channels.cancel, (_, tool) => cancel(text(tool)))

  handle(channels.mcpStatus, (_, tool) => mcpStatus(text(tool)))
  handle(channels.mcpAuthorize, (from, tool) => mcpAuthorize(text(tool), toWindow(from)))
  handle(channels.mcpOpenApp, (_, tool) => mcpOpenApp(text(tool)))
  handle(channels.mcpConfigure, (_, tool, input) => mcpConfigure(text(tool), input))
  handle(channels.mcpInstallServer, (from, tool) => mcpInstallServer(text(tool), toWindow(from)))
  handle(channels.rotateToken, (_, tool) => rotateToken(text(tool)))

  handle(channels.slackChannels, () => slackChannels())
  handle(channels.slackSendTest, () => slackSendTest())
  handle(channels.plovinModels, () => plovinModels())
  handle(channels.plovinSetModel, (_, model) => plovinSetModel(model))

  // Aborts the signals of the operations that still run when the application quits.
  shell().app.on('will-quit', cancelAll)
}

/**
 * Null and undefined become an empty string, and 42 becomes '42', so the functions behind can rely
 * on getting a string.
 */
const text = (value: unknown): string => String(value ?? '')

const plovinModels = async (): Promise<Result<PlovinModels>> => ok(await withOpencode(await models()))

/**
 * The value goes on unconverted, and `setDefaultModel` judges it. An empty error message is
 * replaced, so that the screen has something to show.
 */
async function plovinSetModel(model: unknown): Promise<Result<PlovinModels>> {
  const chosen = await setDefaultModel(model)
  if (chosen.ok) return ok(await withOpencode(chosen.data))
  return fail('validation_failed', chosen.error.message || 'Couldn’t save the default model.')
}

/**
 * With a refusal there is no model to go by, so OpenCode's part is asked for with null instead of
 * the effective one.
 */
const withOpencode = async (choice: ModelChoice): Promise<PlovinModels> => ({
  ...choice,
  opencode: await laterAreas().opencodeRunsOn(choice.refusal ? null : choice.effective),
})
