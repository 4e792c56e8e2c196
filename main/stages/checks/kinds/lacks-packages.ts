// The outcome of a check that can't run, because the product's packages couldn't be installed. The reason is its only finding.

import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { configOf } from '../outcome'
import type { CheckOutcome } from '../records'

export const lacksPackages = (context: CheckContext, problem: Found): CheckOutcome => {
  context.log(problem.title, 'error')
  return {
    hasLooked: false,
    status: 'failed',
    summary: 'Its packages couldn’t be installed',
    findings: [problem],
    config: configOf(context, context.repo.node?.pm ?? 'npm'),
  }
}
