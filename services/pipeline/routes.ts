// All routes of projects and what belongs to them.

import type { House } from '../house'
import type { App } from '../http/caller'
import { artifactRoutes } from './artifacts'
import { driveRoutes } from './drives'
import { iterationRoutes } from './iterations'
import { phaseRoutes } from './phases'
import { pipelineChangeRoutes } from './pipeline-changes'
import { projectRoutes } from './projects'
import { runLogRoutes } from './run-logs'
import { runRoutes } from './runs'
import { stageRoutes } from './stages'
import { templateRoutes } from './templates'

/**
 * Each function adds its own handlers to the one app, and all work with the same house. The routes
 * of a new area exist only once its function is called here, since nothing else in this module
 * registers them.
 */
export function projectAreaRoutes(app: App, house: House): void {
  projectRoutes(app, house)
  stageRoutes(app, house)
  runRoutes(app, house)
  driveRoutes(app, house)
  runLogRoutes(app, house)
  artifactRoutes(app, house)
  phaseRoutes(app, house)
  iterationRoutes(app, house)
  templateRoutes(app, house)
  pipelineChangeRoutes(app, house)
}
