// The web sign-in library that the application's own sign-in page loads, under the names that such libraries have.

export const initializeApp = options => ({ name: '[DEFAULT]', options })
