// What the name of a variable tells of its value.

const PROVIDERS =
  'STRIPE|GOOGLE|GITHUB|GITLAB|AWS|AZURE|GCP|FIREBASE|SUPABASE|SENDGRID|MAILGUN|RESEND|POSTMARK|TWILIO|OPENAI|ANTHROPIC|SLACK|DISCORD|PAYPAL|SENTRY|CLOUDINARY|CLOUDFLARE|VERCEL|PUSHER|ALGOLIA|AUTH0|CLERK|SHOPIFY|MERCADO|PAGARME|ASAAS'
const PROVIDER = new RegExp(`^(?:${PROVIDERS})_`)
const CREDENTIAL =
  /PASSWORD|PASSWD|PASSPHRASE|(?:^|_)PASS(?:_|$)|SECRET|TOKEN|API_KEY|APIKEY|ACCESS_KEY|PRIVATE_KEY|CLIENT_ID|DSN|WEBHOOK|CREDENTIAL/
const APP_SECRET =
  /(?:^|_)(?:SECRET|SECRET_KEY|SECRET_KEY_BASE|KEY_BASE|ENCRYPTION_KEY|APP_KEY|SIGNING_KEY|HASH_SALT)$/
/** Somebody else has made them, whoever that is. */
const ISSUED = /CLIENT_SECRET|WEBHOOK|CAPTCHA|^(?:S3|R2|MINIO|SPACES)_/

/** The user has an account there, and only it has the value. */
export const isProviders = (name: string): boolean => PROVIDER.test(name)

/** Any random value will do, as long as it stays the same. */
export const isAppSecret = (name: string): boolean =>
  APP_SECRET.test(name) && !isProviders(name) && !ISSUED.test(name)

export const isCredential = (name: string): boolean =>
  CREDENTIAL.test(name.toUpperCase()) || APP_SECRET.test(name.toUpperCase())

/** The page in the visitor's browser has its value. */
export const isPublic = (name: string): boolean =>
  /^(?:NEXT_PUBLIC|NUXT_PUBLIC|VITE|REACT_APP|PUBLIC|EXPO_PUBLIC)_/.test(name)

export const PORT_VARIABLE = /^(?:(?:SERVER|APP|HTTP|LISTEN)_)?PORT$/
export const ENVIRONMENT_VARIABLE =
  /^(?:(?:NODE|APP|RAILS|RACK|MIX|FLASK|GO)_ENV|ENVIRONMENT|ASPNETCORE_ENVIRONMENT|SPRING_PROFILES_ACTIVE)$/

/** How a variable of that name calls a deployed environment. */
export function deployedEnvironment(name: string): string {
  if (name === 'SPRING_PROFILES_ACTIVE') return 'prod'
  return name.startsWith('ASPNETCORE') ? 'Production' : 'production'
}
