// The steps of a deployment that make and start its containers, whatever the product is made of.

import type { StepFunction } from '../steps/records'
import { buildCompose } from './build-compose'
import { buildImage } from './build-image'
import { startContainer } from './start-container'
import { startStack } from './start-stack'
import { transferImage } from './transfer-image'

export const HOST_STEPS = {
  build_image: context =>
    context.plan.compose ? buildCompose(context, context.plan.compose) : buildImage(context),
  push: transferImage,
  start_container: context =>
    context.plan.compose ? startStack(context, context.plan.compose) : startContainer(context),
} satisfies Record<string, StepFunction>
