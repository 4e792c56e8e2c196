import { join } from 'node:path'
import { test } from 'vitest'
import { fromPremiseToFeatures } from './first-stages'

const docs = join(import.meta.dirname, '..', '..', 'docs')

test('a premise becomes a SPEC and then a list of features, in the window and in the repository', () =>
  fromPremiseToFeatures(
    programs => programs.add('claude'),
    // The pictures of the README: `PICTURES=1 npm test -- --project journeys first-stages`.
    (page, name) => process.env.PICTURES && page.screenshot({ path: join(docs, `${name}.png`) }),
  ))
