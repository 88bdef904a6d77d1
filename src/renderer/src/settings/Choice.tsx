interface ChoiceProps<Value extends string> {
  label: string;
  /** Where no heading says the same. */
  isLabelShown?: boolean;
  value: Value;
  /** What can be chosen, with its words. */
  options: Readonly<Record<Value, string>>;
  onChoose: (value: Value) => void;
}

/** One of a few values, stored as soon as it is chosen. */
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
