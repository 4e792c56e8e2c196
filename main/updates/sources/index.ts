// Asks the release server for the newest release, in whichever format it publishes them.

import type { UpdateConfig } from '../config'
import type { UpdateTransport } from '../http'
import type { ReleaseSource } from '../releases'
import { manifestSource } from './manifest'
import { versionJsonSource } from './version-json'

const SOURCES = { 'version-json': versionJsonSource, 'manifest-v1': manifestSource }

export const createReleaseSource = (config: UpdateConfig, http: UpdateTransport): ReleaseSource =>
  SOURCES[config.source](config, http)
