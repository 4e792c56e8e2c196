/** The dialog that starts the live version again, with the production setup as it is now. */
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
  const { shown, isWordTyped, confirm, field } = useConfirmation({
    mark: redeploy?.deploymentId ?? '',
    version: redeploy?.version ?? production.live?.version ?? 'the live version',
    host: production.hostname,
    changed: redeploy?.changed ?? null,
    testStores: changesOf(handle.state).testStores,
    questions: openQuestions(handle.state),
  })
  const version = nameOf(handle.state, shown.version)
  return (
    <ActionDialog
      title={`Redeploy ${version}?`}
      subtitle={`${shown.host ?? 'production'} keeps ${version} and picks up the production setup as it is now. ${switchNote(handle.state)}`}
      width={520}
      needsServices
      labels={['Redeploy', 'Starting…']}
      icon={RefreshCw}
      footerNote="No migrations run: the version doesn’t change."
      disabled={!isWordTyped}
      run={() =>
        confirm(async (word, mark) => {
          for (const { asks } of shown.questions) await handle.confirm(asks)
          return handle.redeploy(word, options, mark)
        })
      }
      onClose={onClose}
    >
      <InlineAlert tone="info" title={shown.changed?.length ? 'Changed since it went live' : undefined}>
        {changesText(shown.changed)}
      </InlineAlert>
      {shown.questions.map(({ asks, detail }) => (
        <InlineAlert key={asks} tone="warning">
          {detail}
        </InlineAlert>
      ))}
      {/* Only for its warning of the test environment’s data: the first alert tells already what has changed. */}
      <Changes changed={null} testStores={shown.testStores} live={null} />
      <Options state={handle.state} value={options} onChange={setOptions} notes={false} />
      <ConfirmField {...field} />
    </ActionDialog>
  )
}

function changesText(changed: readonly string[] | null): string {
  if (changed === null) {
    return 'Plovin didn’t record what the live release started with: the redeploy applies the setup as it is now.'
  }
  if (changed.length) return changed.join(' · ')
  return 'Nothing changed in the production setup since it went live: the redeploy starts the same setup again.'
}

/**
 * What the checklist asks that also concerns the live version. The dialog has to show it, since the checklist itself isn’t
 * on the screen while the stage is locked. Typing the word confirms it.
 */
const openQuestions = ({ preflight }: Stage10View) =>
  preflight.flatMap(({ key, asks, detail }) =>
    asks !== null && (key === 'stored_data' || key === 'served_throughout') ? [{ asks, detail }] : [],
  )

function switchNote({ route, stopsFirst }: Stage10View): string {
  if (route === 'vercel') {
    return 'Vercel builds it again with the production variables, and the name moves once it answers.'
  }
  return stopsFirst
    ? STOPS_FIRST[stopsFirst]
    : 'A new container starts next to the live one, and the proxy switches once it answers: no downtime.'
}
