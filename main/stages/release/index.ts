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
  handInProduction(async projectId => {
    const setup = await readSetup(projectId)
    return setup.ok ? setup.data : null
  })
  putCutOffInOrder()
  watchStops()
  watchSchedules()
  void guardAddresses().catch(() => {})
}
