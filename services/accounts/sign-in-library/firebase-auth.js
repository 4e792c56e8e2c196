// Sign-in with an outside account. This server knows none: whoever asks is told so, and signs in another way.

export const getAuth = app => ({ app, currentUser: null })

export const browserSessionPersistence = { type: 'SESSION' }
export const setPersistence = async () => {}

export class OAuthProvider {
  constructor(providerId) {
    this.providerId = providerId
    this.scopes = []
    this.customParameters = {}
  }
  addScope(scope) {
    this.scopes.push(scope)
    return this
  }
  setCustomParameters(parameters) {
    this.customParameters = parameters
    return this
  }
}

export class GoogleAuthProvider extends OAuthProvider {
  constructor() {
    super('google.com')
  }
}

export class SAMLAuthProvider extends OAuthProvider {}

export async function signInWithPopup() {
  const error = new Error('This server has no sign-in with outside accounts.')
  error.code = 'auth/operation-not-allowed'
  throw error
}
