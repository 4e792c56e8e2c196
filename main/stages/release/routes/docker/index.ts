// The steps of a release onto the user's own Docker host. They have the keys of the test deployment's steps, so `push` runs the migrations.

import { smokeTest } from '../../../../deploy/checks/smoke-test'
import type { DeployStepKey } from '../../../../deploy/records'
import type { ReleaseStep } from '../records'
import { findImage } from './find-image'
import { migrate } from './migrate'
import { pointName } from './point-name'
import { startRelease } from './start-release'
import { switchProxy } from './switch-proxy'

export const DOCKER_STEPS: Partial<Record<DeployStepKey, ReleaseStep>> = {
  build_image: findImage,
  push: context => migrate(context),
  start_container: startRelease,
  configure_proxy: context => switchProxy(context),
  create_dns: context => pointName(context),
  smoke_test: context => smokeTest(context),
}
