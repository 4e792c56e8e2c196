// What needs packages that couldn't be installed can't be checked. Why is the check's finding.

import type { Found } from '../../common/records'
import type { CheckContext } from '../definition'
import { configOf } from '../outcome'
import type { CheckOutcome } from '../records'

export const lacksPackages = (context: CheckContext, found: Found): CheckOutcome => {
  context.log(found.title, 'error')
  return {
    hasLooked: false,
    status: 'failed',
    summary: 'Its packages couldn’t be installed',
    findings: [found],
    config: configOf(context, context.repo.node?.pm ?? 'npm'),
  }
}
