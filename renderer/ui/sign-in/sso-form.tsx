/** Signing in through the user's company: their work email tells which login that is. */
import { type FormEvent, useState } from 'react'
import { Button, Field, Input } from '../kit'
import { useAuth } from '../session'
import { type FormProps, problem } from './attempt'
import { focusFirst } from './focus'
import styles from './form.module.css'
import { Heading } from './heading'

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
  const [providerId, setProviderId] = useState<string | null>(null)
  const busy = waiting !== null

  const open = (id: string) => attempt.inBrowser('sso', () => signInWithSso(id, remember))

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (providerId) return open(providerId)
    if (!email.trim()) return setNotice(problem('Enter your work email.'))
    const company = await attempt.attempt(
      'company',
      () => discoverSso(email),
      'Couldn’t check SSO right now. Check your connection and try again.',
    )
    if (!company) return
    setProviderId(company.providerId)
    await open(company.providerId)
  }

  const label =
    waiting === 'company'
      ? 'Looking up your company’s SSO…'
      : waiting === 'sso'
        ? 'Waiting for the browser…'
        : providerId
          ? 'Open company login'
          : 'Continue'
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
            disabled={busy}
            onChange={event => {
              setProviderId(null)
              onEmail(event.target.value)
            }}
          />
        </Field>
        {rememberBox}
        <Button type="submit" variant="primary" loading={busy}>
          {label}
        </Button>
        <Button variant="link" disabled={busy} className={styles.back} onClick={onBack}>
          Back to other options
        </Button>
      </form>
    </>
  )
}
