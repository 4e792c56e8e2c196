/** Starts the live version once more, with the production setup as it is now. */
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { Stage10View } from '../../../../main/stages/release/records'
import { InlineAlert } from '../../../ui/kit'
import { ActionDialog } from '../../common'
import { nameOf } from '../words'
import { Changes, changesOf } from './changes'
import { ConfirmField, useConfirmation } from './confirmation'
import { type ReleaseDialogProps, STOPS_FIRST } from './deploy-dialog'
import { NO_OPTIONS, Options } from './options'

export function RedeployDialog({ handle, onClose }: ReleaseDialogProps) {
  const { redeploy, production } = handle.state
  const [options, setOptions] = useState(NO_OPTIONS)
  const { shown, isGiven, give, field } = useConfirmation({
    mark: redeploy?.deploymentId ?? '',
    version: redeploy?.version ?? production.live?.version ?? 'the live version',
    host: production.hostname,
    changed: redeploy?.changed ?? null,
    testStores: changesOf(handle.state).testStores,
    held: heldFor(handle.state),
  })
  const { changed } = shown
  const version = nameOf(handle.state, shown.version)
  return (
    <ActionDialog
      title={`Redeploy ${version}?`}
      subtitle={`${shown.host ?? 'production'} keeps ${version} and picks up the production setup as it is now. ${howOf(handle.state)}`}
      width={520}
      needsServices
      labels={['Redeploy', 'Starting…']}
      icon={RefreshCw}
      footerNote="No migrations run: the version doesn’t change."
      disabled={!isGiven}
      run={() =>
        give(async (word, mark) => {
          for (const { asks } of shown.held) await handle.confirm(asks)
          return handle.redeploy(word, options, mark)
        })
      }
      onClose={onClose}
    >
      <InlineAlert tone="info" title={changed?.length ? 'Changed since it went live' : undefined}>
        {changed === null
          ? 'Plovin didn’t record what the live release started with: the redeploy applies the setup as it is now.'
          : changed.join(' · ') ||
            'Nothing changed in the production setup since it went live: the redeploy starts the same setup again.'}
      </InlineAlert>
      {shown.held.map(({ asks, detail }) => (
        <InlineAlert key={asks} tone="warning">
          {detail}
        </InlineAlert>
      ))}
      <Changes changed={null} testStores={shown.testStores} live={null} />
      <Options state={handle.state} value={options} onChange={setOptions} notes={false} />
      <ConfirmField {...field} />
    </ActionDialog>
  )
}

/** What the checklist asks about the live version. While the next one isn't approved, it is shown nowhere else. */
const heldFor = ({ preflight }: Stage10View) =>
  preflight.flatMap(({ key, asks, detail }) =>
    asks !== null && (key === 'stored_data' || key === 'served_throughout') ? [{ asks, detail }] : [],
  )

function howOf({ route, stopsFirst }: Stage10View): string {
  if (route === 'vercel') {
    return 'Vercel builds it again with the production variables, and the name moves once it answers.'
  }
  return stopsFirst
    ? STOPS_FIRST[stopsFirst]
    : 'A new container starts next to the live one, and the proxy switches once it answers: no downtime.'
}
