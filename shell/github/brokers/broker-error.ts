import {PublicError} from "../error-copy.ts";

export const CREDENTIALS_UNAVAILABLE = "Repository credentials are unavailable.";

/** The one error for every refusal of the credential broker and of the private-file rules. */
export class CredentialsUnavailableError extends PublicError {
  constructor(options?: ErrorOptions) {
    super(CREDENTIALS_UNAVAILABLE, options);
  }
}
