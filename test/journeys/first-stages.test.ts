import { join } from 'node:path'
import { test } from 'vitest'
import { fromPremiseToBuildPlan } from './first-stages'

const docs = join(import.meta.dirname, '..', '..', 'docs')

test('a premise becomes a SPEC, a list of features and a build plan, in the window and in the repository', () =>
  fromPremiseToBuildPlan(
    programs => programs.add('claude'),
    // The pictures of the README: `PICTURES=1 npm test -- --project journeys first-stages`.
    (page, name) => process.env.PICTURES && page.screenshot({ path: join(docs, `${name}.png`) }),
  ))
