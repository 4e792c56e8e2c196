// Finds out from the name of a variable what its value is: a secret, an address, a port.

const PROVIDERS =
  'STRIPE|GOOGLE|GITHUB|GITLAB|AWS|AZURE|GCP|FIREBASE|SUPABASE|SENDGRID|MAILGUN|RESEND|POSTMARK|TWILIO|OPENAI|ANTHROPIC|SLACK|DISCORD|PAYPAL|SENTRY|CLOUDINARY|CLOUDFLARE|VERCEL|PUSHER|ALGOLIA|AUTH0|CLERK|SHOPIFY|MERCADO|PAGARME|ASAAS'
const PROVIDER = new RegExp(`^(?:${PROVIDERS})_`)
const CREDENTIAL =
  /PASSWORD|PASSWD|PASSPHRASE|(?:^|_)PASS(?:_|$)|SECRET|TOKEN|API_KEY|APIKEY|ACCESS_KEY|PRIVATE_KEY|CLIENT_ID|DSN|WEBHOOK|CREDENTIAL/
const APP_SECRET =
  /(?:^|_)(?:SECRET|SECRET_KEY|SECRET_KEY_BASE|KEY_BASE|ENCRYPTION_KEY|APP_KEY|SIGNING_KEY|HASH_SALT)$/
/** Secrets that some service has issued, so that no random value can take their place. */
const ISSUED_BY_OTHERS = /CLIENT_SECRET|WEBHOOK|CAPTCHA|^(?:S3|R2|MINIO|SPACES)_/

/** Whether a provider has issued the value, as Stripe. The user finds it in their account there. */
export const isProviders = (name: string): boolean => PROVIDER.test(name)

/** Whether it is a secret of the product alone. Any random value will do, as long as it stays the same. */
export const isAppSecret = (name: string): boolean =>
  APP_SECRET.test(name) && !isProviders(name) && !ISSUED_BY_OTHERS.test(name)

export const isCredential = (name: string): boolean =>
  CREDENTIAL.test(name.toUpperCase()) || APP_SECRET.test(name.toUpperCase())

/** Whether the value is built into the pages, so that every visitor can read it. */
export const isPublic = (name: string): boolean =>
  /^(?:NEXT_PUBLIC|NUXT_PUBLIC|VITE|REACT_APP|PUBLIC|EXPO_PUBLIC)_/.test(name)

export const PORT_VARIABLE = /^(?:(?:SERVER|APP|HTTP|LISTEN)_)?PORT$/
export const ENVIRONMENT_VARIABLE =
  /^(?:(?:NODE|APP|RAILS|RACK|MIX|FLASK|GO)_ENV|ENVIRONMENT|ASPNETCORE_ENVIRONMENT|SPRING_PROFILES_ACTIVE)$/

/** The word for a deployed environment that a variable of this name expects. */
export function deployedEnvironment(name: string): string {
  if (name === 'SPRING_PROFILES_ACTIVE') return 'prod'
  return name.startsWith('ASPNETCORE') ? 'Production' : 'production'
}
