/** The words for this machine, fixed when the screens start. */
import { platformCopy } from '../../../main/core/bridge/platform-words'

/** Without the bridge, as in a plain browser, what the browser says of itself has to do. */
function browserPlatform(agent = '') {
  if (agent.includes('Mac')) return 'darwin'
  if (agent.includes('Win')) return 'win32'
  return 'linux'
}

export const OS = platformCopy(
  globalThis.window?.plovin?.platform ?? browserPlatform(globalThis.navigator?.userAgent),
)
