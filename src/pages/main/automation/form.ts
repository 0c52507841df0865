// What the two schedule forms share.

export interface ScheduleForm {
  /** Reads the entered values. */
  read(form: HTMLFormElement): void;
  fields(): unknown;
  preview(): Preview;
  /** Throws a message for the user. */
  save(): Promise<unknown>;
}

export interface Preview {
  title: string;
  text: string;
  /** Label of the button that saves. */
  submit: string;
  /** The current values cannot be saved. */
  isWrong?: boolean;
}
