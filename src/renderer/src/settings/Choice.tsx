interface ChoiceProps<Value extends string> {
  label: string;
  /** Shows the label, where no heading says the same already. */
  isLabelShown?: boolean;
  value: Value;
  /** The text of each value. */
  options: Readonly<Record<Value, string>>;
  onChoose: (value: Value) => void;
}

/** Radio buttons that save as soon as one is chosen. */
export function Choice<Value extends string>(props: ChoiceProps<Value>) {
  const { label, isLabelShown = false, value, options, onChoose } = props;
  const values = Object.keys(options) as Value[];
  return (
    <label className="field">
      {isLabelShown && label}
      <select
        className="input"
        aria-label={label}
        value={value}
        onChange={({ target }) => {
          const chosen = values[target.selectedIndex];
          if (chosen !== undefined) onChoose(chosen);
        }}
      >
        {values.map((option) => (
          <option key={option} value={option}>
            {options[option]}
          </option>
        ))}
      </select>
    </label>
  );
}
