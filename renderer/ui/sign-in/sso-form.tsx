/** Signing in through the user's company: their work email tells which login that is. */
import { type FormEvent, useState } from 'react'
import { Button, Field, Input } from '../kit'
import { useAuth } from '../session'
import { type Attempt, type FormProps, problem } from './attempt'
import { focusFirst } from './focus'
import styles from './form.module.css'
import { Heading } from './heading'

/**
 * What is under way wins over what is known: while a login runs with a known provider, the label
 * is still “Waiting for the browser…”. Only an idle form tells by `providerId` whether the next
 * submit looks up the company or opens its login directly.
 */
function submitLabel(waiting: Attempt['waiting'], providerId: string | null) {
  if (waiting === 'company') return 'Looking up your company’s SSO…'
  if (waiting === 'sso') return 'Waiting for the browser…'
  return providerId ? 'Open company login' : 'Continue'
}

export function SsoForm({
  attempt,
  remember,
  notices,
  rememberBox,
  email,
  onEmail,
  onBack,
}: FormProps & { onBack: () => void }) {
  const { discoverSso, signInWithSso } = useAuth()
  const { waiting, setNotice } = attempt
  /** The company's login. Null until the services have found it by the email. */
  const [providerId, setProviderId] = useState<string | null>(null)
  // True for whatever `attempt` is waiting for, not only for the two steps started here, so the
  // email, the submit button and the way back are locked together.
  const isBusy = waiting !== null

  const openCompanyLogin = (id: string) => attempt.inBrowser('sso', () => signInWithSso(id, remember))

  // Goes through lookup and login in one submit. A known provider skips the lookup, and an email
  // of nothing but spaces ends in a notice without a request.
  async function submit(event: FormEvent) {
    event.preventDefault()
    if (providerId) return openCompanyLogin(providerId)
    if (!email.trim()) return setNotice(problem('Enter your work email.'))
    const company = await attempt.attempt(
      'company',
      () => discoverSso(email),
      'Couldn’t check SSO right now. Check your connection and try again.',
    )
    // Without a company there is no provider id to store or open, so the form stays at the email
    // step.
    if (!company) return
    // Stored before the browser opens, so that after a login that came to nothing the next submit
    // goes straight to `openCompanyLogin` without a second lookup.
    setProviderId(company.providerId)
    await openCompanyLogin(company.providerId)
  }

  return (
    <>
      <Heading title="Sign in with SSO">
        Use your work email. You’ll sign in through your company’s login.
      </Heading>
      <form className={styles.form} noValidate onSubmit={submit}>
        {notices}
        <Field label="Work email">
          <Input
            ref={focusFirst}
            type="email"
            autoComplete="username"
            placeholder="you@company.com"
            value={email}
            disabled={isBusy}
            onChange={event => {
              // The provider belongs to the email it was found by. If it outlived an edit,
              // submitting a new address would open the former company's login.
              setProviderId(null)
              onEmail(event.target.value)
            }}
          />
        </Field>
        {rememberBox}
        <Button type="submit" variant="primary" loading={isBusy}>
          {submitLabel(waiting, providerId)}
        </Button>
        <Button variant="link" disabled={isBusy} className={styles.back} onClick={onBack}>
          Back to other options
        </Button>
      </form>
    </>
  )
}
