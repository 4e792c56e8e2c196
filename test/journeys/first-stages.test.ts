/*
 * Walks from premise to approved build plan with a doubled `claude`, taking pictures throughout.
 */
import { test } from 'vitest'
import { fromPremiseToBuildPlan } from './first-stages'
import { picture } from './picture'

test('a premise becomes a SPEC, a list of features and a build plan, in the window and in the repository', () =>
  fromPremiseToBuildPlan(programs => programs.add('claude'), picture))
