package com.intellij.task;

public abstract class ProjectTaskManager {
  public interface Result {
    boolean isAborted();

    boolean hasErrors();
  }
}
