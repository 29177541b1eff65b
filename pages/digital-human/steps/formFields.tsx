import type { LucideIcon } from 'lucide-react';
import { DropArea } from '../../ui/DropArea';
import { UploadLabel } from '../../ui/UploadLabel';
import page from '../DigitalHumanPage.module.css';
import type { Studio } from '../Studio';
import { formNumbers, type StudioForm } from '../studioForm';

type TextField = {
  [Name in keyof StudioForm]: StudioForm[Name] extends string ? Name : never;
}[keyof StudioForm];

/** Props that bind a field to the form. A number field is corrected when the user leaves it. */
export function formFields(studio: Studio, form: StudioForm) {
  const text = (name: TextField) => ({
    value: form[name],
    onChange: (value: string) => studio.change({ [name]: value }),
  });
  const number = (name: keyof typeof formNumbers, min: number, max: number, step = 1) => ({
    ...text(name),
    type: 'number',
    min,
    max,
    step,
    onBlur: () => studio.change({ [name]: String(formNumbers[name](form[name])) }),
  });
  return { text, number };
}

interface PictureFieldProps {
  title: string;
  note: string;
  url: string;
  icon: LucideIcon;
  disabled: boolean;
  onFile: (file: File) => void;
  /** For a picture that is optional. */
  onClear?: () => void;
}

export function PictureField(props: PictureFieldProps) {
  const { title, note, url, icon: Icon, disabled, onFile, onClear } = props;
  return (
    <DropArea
      label={title}
      disabled={disabled}
      refusesItself
      onFiles={([file]) => file && onFile(file)}
      onClear={url && !disabled ? onClear : undefined}
    >
      <span className={page.picture}>
        {url ? <img src={url} alt="" draggable={false} /> : <Icon aria-hidden />}
        <span>
          <UploadLabel>{title}</UploadLabel>
          <small>{note}</small>
        </span>
      </span>
    </DropArea>
  );
}
