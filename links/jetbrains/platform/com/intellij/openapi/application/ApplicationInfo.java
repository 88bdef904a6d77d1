package com.intellij.openapi.application;

public abstract class ApplicationInfo {
  /** Set by the check, which plays the IDE. */
  public static ApplicationInfo instance;

  public static ApplicationInfo getInstance() {
    return instance;
  }

  public abstract String getFullVersion();
}
