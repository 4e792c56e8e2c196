/** The words for this machine, fixed when the screens start. */
import { platformCopy } from '../../../main/core/bridge/platform-words'

/** The system by the browser's own description, for a page that was opened without the application. */
function browserPlatform(agent = '') {
  if (agent.includes('Mac')) return 'darwin'
  if (agent.includes('Win')) return 'win32'
  return 'linux'
}

export const OS = platformCopy(
  globalThis.window?.plovin?.platform ?? browserPlatform(globalThis.navigator?.userAgent),
)
