/** The one rule for which fields of requests and replies stay out of the diagnostic log and of tickets. */

/** A bare `code` is the one sent to the phone. */
const CREDENTIAL =
  /passw(?:or)?d|secret|(?:token|jwt|(?:api|access|private)[-_]?key|authorization|cookie|signature|credential)s?$|^(?:(?:sms|verif[a-z]*|captcha|otp|auth|login)[-_]?)?code$/i;

const PHONE = /(?:(?<!micro)phone|mobile)(?:_?(?:number|no))?$/i;

/** Validation errors echo the refused value as `input`. */
const USER_TEXT =
  /prompt|requirement|script|caption|instruction|(?<!con|status_?)text|selling_?points|product_?name|^(?:input|notes?|content|title)$/i;

export const isSecretField = (name: string): boolean => CREDENTIAL.test(name) || PHONE.test(name);

export const isUserTextField = (name: string): boolean => USER_TEXT.test(name);
