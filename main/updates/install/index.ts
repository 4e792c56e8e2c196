// Puts a verified installer in the place of what runs.

import { UpdateFailure } from '../failures'
import type { InstallPlan } from '../releases'

/** "kept": the user goes on working with this version. */
export async function applyInstall({ targetAppPath }: InstallPlan): Promise<'ready' | 'kept'> {
  const message = 'A development build can’t be replaced. Install the packaged app to update in place.'
  if (!targetAppPath) throw new UpdateFailure('unavailable', message)
  throw new UpdateFailure('install_failed', 'Nothing on this computer can install it.')
}
