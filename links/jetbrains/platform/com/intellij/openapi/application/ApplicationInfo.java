package com.intellij.openapi.application;

public abstract class ApplicationInfo {
  /** What the check puts here plays the IDE. */
  public static ApplicationInfo instance;

  public static ApplicationInfo getInstance() {
    return instance;
  }

  public abstract String getFullVersion();
}
