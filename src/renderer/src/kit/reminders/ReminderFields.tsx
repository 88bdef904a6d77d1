import './reminderFields.css';
import { type ReactNode, useState } from 'react';
import { type ReminderEditableFields, reminderTextMaxChars } from '../../../../shared/reminders.ts';
import type { Language } from '../../../../shared/values.ts';
import { reminderTexts } from '../reminderTexts.ts';
import { localDate, parseDate, parseTime } from './reminderTime.ts';

interface ReminderFieldsProps {
  fields: ReminderEditableFields;
  language: Language;
  busy: boolean;
  onEdit: (changes: Partial<ReminderEditableFields>) => void;
}

/** Text, repetition, date and time of a reminder, for the card and the settings. */
export function ReminderFields({ fields, language, busy, onEdit }: ReminderFieldsProps) {
  const texts = reminderTexts[language];
  const today = localDate(new Date());
  return (
    <>
      <label className="field">
        <span>{texts.textLabel}</span>
        <textarea
          name="text"
          className="input"
          rows={2}
          maxLength={reminderTextMaxChars}
          value={fields.text}
          readOnly={busy}
          onChange={({ target }) => onEdit({ text: target.value })}
        />
      </label>
      <div className="reminder-when">
        <label className="field">
          <span>{texts.recurrenceLabel}</span>
          <select
            className="input"
            value={fields.recurrence}
            aria-disabled={busy}
            onChange={({ target }) =>
              onEdit(
                target.value === 'daily'
                  ? { recurrence: 'daily', date: null }
                  : { recurrence: 'once', date: fields.date ?? today },
              )
            }
          >
            <option value="once">{texts.once}</option>
            <option value="daily">{texts.daily}</option>
          </select>
        </label>
        {fields.recurrence === 'once' && (
          <TypedField
            name="date"
            label={texts.dateLabel}
            placeholder="YYYY-MM-DD"
            value={fields.date}
            read={parseDate}
            busy={busy}
            onChange={(date) => onEdit({ date })}
          >
            {/* Only for its calendar. Dates are typed into the text field. */}
            <input
              type="date"
              min={today}
              value={fields.date ?? ''}
              tabIndex={-1}
              aria-hidden
              disabled={busy}
              onChange={({ target }) => onEdit({ date: target.value || null })}
              // Digits would change the date unseen here, so the text field gets the keyboard.
              onMouseDown={(event) => {
                event.preventDefault();
                focusField(event.currentTarget);
              }}
              onClick={({ currentTarget }) => followNextClick(currentTarget)}
            />
          </TypedField>
        )}
        <TypedField
          name="time"
          label={texts.timeLabel}
          placeholder="--:--"
          value={fields.time}
          read={parseTime}
          busy={busy}
          onChange={(time) => onEdit({ time })}
        />
      </div>
    </>
  );
}

/** Gives the keyboard to the field to which a part of the form belongs. A date or a time is replaced by what is typed. */
function focusField(part: EventTarget | null): void {
  const field = part instanceof Element && part.closest('label')?.control;
  if (!field || field === document.activeElement) return;
  field.focus();
  if (field instanceof HTMLInputElement) field.select();
}

/**
 * The click that closes the calendar reaches nothing else, so the field under it gets the keyboard here. As long as the
 * calendar is open, the page does not feel the pointer.
 */
function followNextClick(calendar: HTMLElement): void {
  calendar.addEventListener('mouseleave', ({ relatedTarget }) => focusField(relatedTarget), { once: true });
}

interface TypedFieldProps {
  name: 'date' | 'time';
  label: string;
  placeholder: string;
  value: string | null;
  /** Returns null for what it cannot parse. */
  read: (typed: string) => string | null;
  busy: boolean;
  onChange: (value: string | null) => void;
  children?: ReactNode;
}

/**
 * A text field in place of the browser's date and time inputs: those look filled in when they are empty, and typing
 * does not move on to their next part.
 */
function TypedField({ name, label, placeholder, value, read, busy, onChange, children }: TypedFieldProps) {
  const [typed, setTyped] = useState('');
  const text = read(typed) === value ? typed : (value ?? '');
  return (
    <label className={`field reminder-${name}`}>
      <span>{label}</span>
      <input
        name={name}
        className="input"
        placeholder={placeholder}
        autoComplete="off"
        value={text}
        aria-invalid={text !== '' && value === null}
        readOnly={busy}
        onChange={({ target }) => {
          setTyped(target.value);
          onChange(read(target.value));
        }}
        onBlur={() => setTyped(value ?? text)}
      />
      {children}
    </label>
  );
}
