// Warns of what the live version would lack in production, where its container runs alone, without a compose file. The warning
// comes this early because the product can still be changed without anybody waiting for a release.

import { astrayText, lacksOf, missingText } from '../../common/deploying/lacks'
import type { Stage08Memory } from '../memory'
import { lastEvent, planOf } from '../record/fold'
import type { Stage08View } from '../records'

export function lackedInProduction(record: Stage08Memory): Stage08View['production'] {
  const givenEvent = lastEvent(record, 'given')
  if (!givenEvent || record.working || record.deployments[0]?.result !== 'succeeded') return null
  const { setup, production } = record
  const { extraHosts } = production ?? {}
  const services = planOf(record)?.compose?.stack ?? []
  const { missing, astray } = lacksOf(
    { env: { ...setup?.env, ...production?.env }, extraHosts },
    { given: givenEvent.given, services },
  )
  // `astray` are variables that lead to a service of the compose file. Production runs without those services.
  const reasons = [
    ...(missing.length ? [`It wouldn’t have ${missingText(missing)}.`] : []),
    ...(astray.length ? [`${astrayText(astray)}, which only tests have.`] : []),
    ...(givenEvent.stored
      ? [`Each version would start without ${givenEvent.stored}, which no volume keeps.`]
      : []),
  ]
  if (!reasons.length) return null
  const isAboutData = givenEvent.stored !== null || astray.length > 0 || services.length > 0
  if (!isAboutData) return `${reasons.join(' ')} The Dockerfile or production’s own setup has to bring that.`
  const advice =
    'Without a database server of your own, all data has to be in one folder that the Dockerfile declares with VOLUME: the agent here can change that.'
  return [...reasons, advice].join(' ')
}
