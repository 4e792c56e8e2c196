/** The dialog that schedules the tested version for production, at a time that the user picks. */
import { CalendarClock } from 'lucide-react'
import { useState } from 'react'
import { OS, pad2 } from '../../../ui/format'
import { Field, Input } from '../../../ui/kit'
import { ActionDialog } from '../../common'
import { nextVersionInFull } from '../words'
import { Changes } from './changes'
import { ConfirmField, useConfirmation } from './confirmation'
import { type ReleaseDialogProps, releaseOf } from './deploy-dialog'
import { defaultOptions, Options } from './options'

/** "2026-03-05T09:07:00": the value of a field for a local time. */
export function localInput(at: Date): string {
  const day = [at.getFullYear(), pad2(at.getMonth() + 1), pad2(at.getDate())].join('-')
  return `${day}T${[at.getHours(), at.getMinutes(), at.getSeconds()].map(pad2).join(':')}`
}

/** A text that is no time is sent as it was typed: the main process says what is wrong with it. */
export function toIsoTime(text: string): string {
  const at = new Date(text)
  return Number.isNaN(at.getTime()) ? text : at.toISOString()
}

const HOUR_MS = 3_600_000

export function ScheduleDialog({ handle, onClose }: ReleaseDialogProps) {
  const { channel, image } = handle.state
  const [options, setOptions] = useState(() => defaultOptions(channel))
  const [at, setAt] = useState(() => localInput(new Date(Date.now() + HOUR_MS)))
  const { shown, isWordTyped, confirm, field } = useConfirmation(releaseOf(handle.state))
  return (
    <ActionDialog
      title="Schedule the production release"
      subtitle={`${image ? nextVersionInFull(handle.state, shown.version) : 'The tested image'} deploys to ${shown.host ?? 'production'} at the time you pick, with Plovin open on ${OS.thisDevice}.`}
      width={520}
      needsServices
      labels={['Schedule', 'Scheduling…']}
      icon={CalendarClock}
      footerNote="Past its time with the app closed, it waits for you."
      disabled={!isWordTyped || !at}
      run={() => confirm((word, mark) => handle.schedule(toIsoTime(at), word, options, mark))}
      onClose={onClose}
    >
      <Changes {...shown} />
      <Field label="Deploy at" hint="Your time zone">
        <Input type="datetime-local" step={1} value={at} onChange={event => setAt(event.target.value)} />
      </Field>
      <Options state={handle.state} value={options} onChange={setOptions} />
      <ConfirmField {...field} />
    </ActionDialog>
  )
}
