/** A refusal of our own: its text is written for the user and is shown unchanged. */
export class UserRefusal extends Error {
  override readonly name = 'UserRefusal';
}
