/** The dialog in its fullest form: a release to production, confirmed by a typed word. */
import { Rocket, X } from 'lucide-react'
import { useState } from 'react'
import { Button, Checkbox, Dialog, Field, Input } from '../../ui/kit'
import { Stack } from '../layout'
import styles from './samples.module.css'
import { SummaryTiles } from './stage'

/**
 * The order matters: each label is paired by position with its tick in the state below. The labels
 * are React keys too, so they must differ.
 */
const FOLLOW_UPS = [
  'Post release notes to #clinic-intake',
  'Run the full validation suite against production after the switch',
  'Keep the old container running for 24 h instead of 1 h',
]

/**
 * The flag counts for the first render alone, as the initial state; changing it later neither
 * opens nor closes the dialog.
 */
export function DialogDemo({ openAtStart }: { openAtStart: boolean }) {
  const [open, setOpen] = useState(openAtStart)
  // Begins two letters short, so the sample opens with its confirming button disabled.
  const [word, setWord] = useState('DEPL')
  // One entry for each follow-up. With fewer, a checkbox would get undefined for its tick, and
  // ticking it would throw, as with() rejects an index out of range.
  const [wanted, setWanted] = useState([true, true, false])
  // Closing just hides the dialog. The word and the ticks live in this component, so they are
  // still there when it is opened again.
  const close = () => setOpen(false)
  // The match is exact: “deploy” or a trailing space doesn't confirm.
  const confirmed = word === 'DEPLOY'
  // The word is tested at the button and once more on submit, so a submit that comes another way
  // doesn't close the dialog unconfirmed. A confirmed one does nothing but close it. Ticking makes
  // a new array through with(), leaving the old state untouched: setting index 2 turns true, true,
  // false into three times true.
  return (
    <div className={styles.member}>
      <Button data-testid="dialog-open" variant="primary" icon={Rocket} onClick={() => setOpen(true)}>
        Open dialog
      </Button>
      <p className={styles.explanation}>Esc, o × ou o fundo fecham; Tab circula só dentro do diálogo.</p>
      {open && (
        <Dialog
          size="sm"
          icon={Rocket}
          title="Deploy v1.4.2 to production"
          subtitle="clinic.halden.example switches from 9c1e07b to 4f2a91c. 38 people are using it; the switch causes no downtime."
          footerNote="One-click rollback for 24 h"
          footer={
            <>
              <Button variant="ghost" icon={X} onClick={close}>
                Cancel
              </Button>
              <Button type="submit" variant="primary" icon={Rocket} disabled={!confirmed}>
                Deploy to production
              </Button>
            </>
          }
          onClose={close}
          onSubmit={() => confirmed && close()}
        >
          <Stack>
            <SummaryTiles />
            <Field label="Type DEPLOY to confirm">
              <Input
                mono
                className={styles.confirmation}
                value={word}
                onChange={event => setWord(event.target.value)}
              />
            </Field>
            <div className={styles.checks}>
              {FOLLOW_UPS.map((label, index) => (
                <Checkbox
                  key={label}
                  label={label}
                  checked={wanted[index]}
                  onChange={event => setWanted(wanted.with(index, event.target.checked))}
                />
              ))}
            </div>
          </Stack>
        </Dialog>
      )}
    </div>
  )
}
