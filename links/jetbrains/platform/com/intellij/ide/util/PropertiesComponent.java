package com.intellij.ide.util;

public abstract class PropertiesComponent {
  /** Set by the check, which plays the IDE. */
  public static PropertiesComponent instance;

  public static PropertiesComponent getInstance() {
    return instance;
  }

  public abstract String getValue(String name);

  public abstract void setValue(String name, String value);
}
