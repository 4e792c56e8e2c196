// The release to production. No other stage needs anything of it.

import { guardAddresses } from '../../deploy/publish/guard'
import { registerStage } from '../../pipeline'
import { handInProduction } from '../test-deploy'
import { watchStops } from './afterwards/stops/stops'
import { putCutOffInOrder } from './drive/leftovers'
import { stage10 } from './operations'
import { watchSchedules } from './schedule/clock'
import { readSetup } from './setup/store'

/** Called once, at start-up. What was begun before the application ended goes on, also while nobody opens the project. */
export function registerRelease(): void {
  registerStage('deploy_production', stage10)
  // The stage of the test deployment shows what production would lack. It can't import this stage, which imports it.
  handInProduction(async projectId => {
    const setup = await readSetup(projectId)
    return setup.ok ? setup.data : null
  })
  putCutOffInOrder()
  watchStops()
  watchSchedules()
  // An address may still lack its access list, which is taken away while a certificate is asked for.
  void guardAddresses().catch(() => {})
}
