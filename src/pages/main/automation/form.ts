// What the two schedule forms have in common.

export interface ScheduleForm {
  /** Takes over what the user entered. */
  read(form: HTMLFormElement): void;
  fields(): unknown;
  preview(): Preview;
  /** Throws a sentence for the user. */
  save(): Promise<unknown>;
}

export interface Preview {
  title: string;
  text: string;
  /** Label of the button that saves. */
  submit: string;
  /** The entries cannot be saved like this. */
  isWrong?: boolean;
}
